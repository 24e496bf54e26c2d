"""Pictures and the boxes of their main subjects, for the subject detector."""
import collections
import csv
import glob
import os

import numpy as np
import torch
import torch.nn.functional as F
from PIL import Image

from masks import Masks
from networks import Subject
from pictures import is_set_apart, name_of, read_picture, tint


class Boxes:
    """A variant is size x size x 4 bytes: red, green, blue and in place of a mask a list of boxes."""
    most = 8  # subjects a picture

    def __init__(self, folder, size, apart=False):
        """apart: the pictures set apart."""
        self.size, side = size, int(1.25 * size)
        self.people = Masks(folder, size, False, apart)
        boxes = collections.defaultdict(list)
        for name, *box in csv.reader(open(f'{folder}/boxes/boxes.csv')):
            boxes[name].append([float(v) for v in box])
        self.pictures = [(np.asarray(read_picture(file, side)),
                          np.array(boxes.get(os.path.basename(file), []), np.float32).reshape(-1, 4))
                         for file in sorted(glob.glob(f'{folder}/boxes/img/*')) if is_set_apart(file) == apart]
        # Sources that come without boxes show one person a picture: the mask tells where.
        sources = {name.split('_')[0] for name in boxes}
        for file in sorted(glob.glob(f'{folder}/masks/img/*')):
            if name_of(file).split('_')[0] in sources or is_set_apart(file) != apart:
                continue
            mask = Image.open(f'{folder}/masks/mask/{name_of(file)}.png').convert('L')
            box = mask.point(lambda v: 255 * (v > 128)).getbbox()
            if box:
                self.pictures.append((np.asarray(read_picture(file, side)),
                                      np.float32([box]) / np.float32([*mask.size, *mask.size])))

    def part(self, r, size):
        """The picture or a part around a subject, in the middle of a gray square, as the library shows it."""
        pixels, boxes = r.choice(self.pictures)
        height, width = pixels.shape[:2]
        boxes = boxes * [width, height, width, height]
        left, top, wide, high = 0, 0, width, height
        if len(boxes) and r.random() < .6:
            x0, y0, x1, y1 = r.choice(list(boxes))
            zoom, shape = np.exp(r.uniform(0, 1.2)), r.choice([.75, 1, 1.33])
            wide, high = [max(40, side * zoom * r.uniform(.8, 1.3)) for side in (x1 - x0, y1 - y0)]
            wide, high = min(width, max(wide, high * shape * .9)), min(height, max(high, wide / shape * .9))

            def place(first, last, length, whole):
                return min(max(0, r.uniform(min(first, last - length), max(first, last - length))), whole - length)

            left, top = place(x0, x1, wide, width), place(y0, y1, high, height)
        scale = size / max(wide, high) * (r.uniform(.6, 1) if r.random() < .15 else 1)
        w, h = [min(size, max(8, round(side * scale))) for side in (wide, high)]
        picture = Image.fromarray(pixels).resize((w, h), r.choice([Image.NEAREST, Image.BILINEAR]),
                                                 (left, top, left + wide, top + high))
        if r.random() < .8:
            picture = tint(picture, r)
        if r.random() < .1:
            picture = picture.convert('L').convert('RGB')
        x, y = (size - w) // 2, (size - h) // 2
        out = np.full((size, size, 3), 128, np.uint8)
        out[y:y + h, x:x + w] = picture

        whole = (boxes - [left, top, left, top]) * scale
        seen = np.clip(whole, 0, [w, h, w, h])
        sides, sides_whole = [(b[:, 2:] - b[:, :2]).clip(0) for b in (seen, whole)]
        seen = seen[(sides.prod(1) > .35 * sides_whole.prod(1)) & (sides.max(1) > .12 * self.size)] + [x, y, x, y]
        if r.random() < .5:
            out, seen = out[:, ::-1], np.stack([size - seen[:, 2], seen[:, 1], size - seen[:, 0], seen[:, 3]], 1)
        return out, seen

    def cutouts(self, r, size):
        """One or two people laid over a picture without any."""
        picture, boxes = self.people.empty(r, size), []
        for _ in range(r.choice([1, 1, 2])):
            picture = self.people.with_more_people(picture, r, size, 1)
            boxes.append(picture.getchannel(3).point(lambda v: 255 * (v > 127)).getbbox() or (0, 0, 0, 0))
            pixels = np.array(picture)
            pixels[..., 3] = 0
            picture = Image.fromarray(pixels, 'RGBX')
        return pixels[..., :3], np.float32(boxes)

    def variant(self, r):
        """One picture, or four beside each other."""
        out, half = np.zeros((self.size, self.size, 4), np.uint8), self.size // 2
        if r.random() < .1:
            boxes = []
            for x, y in ((0, 0), (half, 0), (0, half), (half, half)):
                out[y:y + half, x:x + half, :3], found = self.part(r, half)
                boxes.append(found + [x, y, x, y])
            boxes = np.concatenate(boxes)
        elif self.people.cutouts and self.people.backgrounds and r.random() < .15:
            out[..., :3], boxes = self.cutouts(r, self.size)
        else:
            out[..., :3], boxes = self.part(r, self.size)
        if r.random() < .15:  # something in front
            w, h = [int(self.size * r.uniform(.05, .3)) for _ in range(2)]
            x, y = r.randrange(self.size - w), r.randrange(self.size - h)
            out[y:y + h, x:x + w, :3] = [r.randrange(256) for _ in range(3)]
        boxes = boxes[:self.most]
        out[0, :4 * len(boxes), 3] = np.clip(boxes, 0, 255).round().ravel()
        return out

    @classmethod
    def loss(cls, heads, lists):
        """Each subject goes to the anchor nearest in shape, and to others nearly as near, where its centre lies."""
        anchors, count = Subject.anchors, len(lists)
        targets = [np.zeros((count, 3, grid, grid, 6), np.float32) for grid in Subject.grids]
        for i, boxes in enumerate(lists[:, 0, 0, :4 * cls.most].reshape(count, cls.most, 4).numpy()):
            for x0, y0, x1, y1 in boxes:
                w, h = x1 - x0, y1 - y0
                if w < 4 or h < 4:
                    continue
                common = np.minimum(anchors, [w, h]).prod(1)
                fit = common / (anchors.prod(1) + w * h - common)
                for a in np.where(fit >= max(.6 * fit.max(), min(fit.max(), .5)))[0]:
                    grid = Subject.grids[a // 3]
                    cx, cy = (x0 + x1) / 2 / Subject.size * grid, (y0 + y1) / 2 / Subject.size * grid
                    column, row = min(grid - 1, int(cx)), min(grid - 1, int(cy))
                    targets[a // 3][i, a % 3, row, column] = (cx - column, cy - row, *np.log([w, h] / anchors[a]), 1,
                                                             2 - w * h / Subject.size ** 2)

        def entropy(scores, truth):
            return F.binary_cross_entropy_with_logits(scores, truth, reduction='none')

        total = 0
        for scores, truth in zip(heads, targets):
            truth, grid = torch.from_numpy(truth), truth.shape[2]
            scores = scores.float().reshape(count, 3, 6, grid, grid).permute(0, 1, 3, 4, 2)
            there, found = truth[..., 4], scores[..., 4]
            surprise = (there - torch.sigmoid(found)).abs().detach()
            total = total + (entropy(found, there) * surprise * (1 + there)).sum() / count
            anchor = torch.from_numpy(anchors[:3] if grid == Subject.grids[0] else anchors[3:])
            cells = (anchor / Subject.size * grid).view(1, 3, 1, 1, 2).expand(*there.shape, 2)[there > 0]
            scores, truth = scores[there > 0], truth[there > 0]
            # How far each edge lies outside the true one, by the size of the box. To cut something off is worse.
            sides = cells * truth[:, 2:4].exp()
            moved = (torch.sigmoid(scores[:, :2]) - truth[:, :2]) / sides
            grown = ((scores[:, 2:4] - truth[:, 2:4]).clamp(-3, 3).exp() - 1) / 2
            outside = torch.cat([grown - moved, grown + moved], 1)
            error = F.smooth_l1_loss(outside, torch.zeros_like(outside), reduction='none', beta=.05)
            edges = (error * (1 + 2 * (outside < 0))).sum(1)
            kind = .1 * entropy(scores[:, 5], truth[:, 4])
            total = total + (4 * edges * truth[:, 5] + kind).sum() / count
        return total
