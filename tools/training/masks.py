"""People and their masks, for the networks that tell a person from the background."""
import collections
import glob
import random

import numpy as np
import torch
import torch.nn.functional as F
from PIL import Image, ImageFilter

from pictures import is_set_apart, name_of, read_picture, spoil, tint


EXACT = 'por', 'ccp'  # sources whose masks are good enough to cut people out


def is_portrait(pixels, box):
    """Whether somebody fills the picture."""
    height, width = pixels.shape[:2]
    return box[3] > .97 * height and (box[2] - box[0]) * (box[3] - box[1]) > .4 * width * height


def go_on(pixels, left, right):
    """More columns at the sides, mirrored again and again."""
    return np.pad(pixels, ((0, 0), (left, right), (0, 0)), 'symmetric')


class Masks:
    """A variant is size x size x 4 bytes: red, green, blue and the mask."""

    def __init__(self, folder, size, framed, apart=False):
        """framed: for photographs, where the network also gets what the subject detector frames. Else for films, which
        ask it only about people whose faces are small. apart: the pictures set apart."""
        self.size, self.framed, side = size, framed, int(1.6 * size)
        # How often a variant is laid together from cut-outs; if not, a whole picture; if not that, a person's box.
        self.composed, self.whole, self.boxed = (.15, .5, .6) if framed else (.25, .35, .2)
        r = random.Random(0)
        groups = collections.defaultdict(list)
        self.cutouts = [np.asarray(read_picture(f, side, 'RGBA')) for f in sorted(glob.glob(f'{folder}/masks/cut/*'))]
        for file in sorted(glob.glob(f'{folder}/masks/img/*')):
            if is_set_apart(file) != apart:
                continue
            picture = read_picture(file, side)
            mask = Image.open(f'{folder}/masks/mask/{name_of(file)}.png').convert('L')
            mask = mask.resize(picture.size, Image.BILINEAR)
            box = mask.point(lambda v: 255 * (v > 160)).getbbox()
            if not box:
                continue
            pixels = np.dstack([picture, mask])
            source = name_of(file).split('_')[0]
            if not framed and is_portrait(pixels, box) and r.random() < .8:
                continue
            groups[source].append((pixels, box))
            person = pixels[box[1]:box[3], box[0]:box[2]]
            if source in EXACT and (abs(person[..., 3] - 128.) < 20).mean() < .01:
                self.cutouts.append(person)
        if not framed:  # whole figures
            self.cutouts = [person for person in self.cutouts if len(person) > 1.8 * person.shape[1]]
        self.groups = list(groups.values())
        self.shares = [len(group) ** .6 for group in self.groups]  # small sources come more often than their share
        self.backgrounds = [np.asarray(read_picture(f, side)) for f in sorted(glob.glob(f'{folder}/masks/back/*'))]

    def shape(self, r, least, most):
        """Of what the network sees as a square. Frames of films are 16:9, level or upright."""
        return r.uniform(least, most) if self.framed else np.exp(r.uniform(np.log(9 / 16), np.log(16 / 9)))

    def level(self, pixels, box, r):
        """Films show whole figures in level frames, too, photographs in upright ones. So their surroundings go on at
        the sides, mirrored, or other pictures join them."""
        height, width = pixels.shape[:2]
        more = int(height * r.uniform(1, 16 / 9)) - width
        if more <= 0:
            return pixels, box
        left = r.randint(0, more)
        if r.random() < .5 and min(box[0], width - box[2]) > .1 * width:
            pixels = np.hstack([go_on(pixels[:, :box[0]], left, 0), pixels[:, box[0]:box[2]],
                                go_on(pixels[:, box[2]:], 0, more - left)])
        else:
            others = [p for p, _ in (r.choice(r.choices(self.groups, self.shares)[0]) for _ in range(6))]
            others = np.hstack([p for p in others if len(p) == height] + [pixels])
            pixels = np.hstack([others[:, :left], pixels, others[:, left:more]])
        return pixels, (box[0] + left, box[1], box[2] + left, box[3])

    def part(self, pixels, box, r, size):
        """The whole picture, the person's box, or a part around the person: from a portrait to a small figure."""
        if not self.framed and r.random() < .3:
            pixels, box = self.level(pixels, box, r)
        height, width = pixels.shape[:2]
        x0, y0, x1, y1 = box
        w, h = x1 - x0, y1 - y0
        if r.random() < self.whole:
            edges = [r.uniform(0, .08) for _ in range(4)]
            cut = width * edges[0], height * edges[1], width * (1 - edges[2]), height * (1 - edges[3])
        elif r.random() < self.boxed:
            margins = [.1 * max(w, h) * r.uniform(-.3, 2.2) for _ in range(4)]
            cut = (max(0, x0 - margins[0]), max(0, y0 - margins[1]), min(width, x1 + margins[2]),
                   min(height, y1 + margins[3]))
        else:
            wide = max(24, max(w, .45 * h) * np.exp(r.uniform(np.log(.7), np.log(2.5))) * r.uniform(.85, 1.2))
            wide = min(width, wide)
            high = min(height, max(24, wide * self.shape(r, .75, 1.4)))
            cx = x0 + w * r.uniform(.3, .7)
            cy = y0 + (min(h, high) * r.uniform(.3, .6) if r.random() < .7 else h * r.random())
            left, top = min(max(0, cx - wide / 2), width - wide), min(max(0, cy - high / 2), height - high)
            cut = left, top, left + wide, top + high
        # Not RGBA: resizing would blacken what is outside the mask.
        return Image.fromarray(pixels, 'RGBX').resize((size, size), Image.BILINEAR, cut)

    def empty(self, r, size):
        """A part of a picture without people."""
        background = r.choice(self.backgrounds)
        if not self.framed and r.random() < .7:
            pixels, box = r.choice(r.choices(self.groups, self.shares)[0])
            beside = max(pixels[:, :box[0]], pixels[:, box[2]:], key=lambda side: side.shape[1])
            if beside.shape[1] > .15 * len(pixels) and (beside[..., 3] < 64).mean() > .99:
                background = go_on(beside[..., :3], 0, int(len(beside) * r.uniform(.6, 1.8)))
        height, width = background.shape[:2]
        share = r.uniform(.5, 1)
        left, top = r.uniform(0, width * (1 - share)), r.uniform(0, height * (1 - share))
        cut = left, top, left + width * share, top + height * share
        picture = tint(Image.fromarray(background), r).resize((size, size), Image.BILINEAR, cut)
        if r.random() < .5:
            picture = picture.filter(ImageFilter.BoxBlur(r.uniform(0, 4) * size / 160))
        return Image.fromarray(np.dstack([np.asarray(picture), np.zeros((size, size), np.uint8)]), 'RGBX')

    def with_more_people(self, picture, r, size, count):
        """Lays cut-outs over it."""
        pixels = np.asarray(picture)
        picture, mask = Image.fromarray(pixels[..., :3]), pixels[..., 3]
        for _ in range(count):
            person = Image.fromarray(r.choice(self.cutouts))
            scale = r.uniform(.4, 1.3) * size / person.height
            w, h = max(8, int(person.width * scale * self.shape(r, .85, 1.2))), max(8, int(person.height * scale))
            person = tint(person.resize((w, h), Image.BILINEAR), r)
            if r.random() < .5:
                person = person.transpose(Image.FLIP_LEFT_RIGHT)
            layer = Image.new('RGBA', (size, size))
            layer.paste(person, (int(r.uniform(-.5, .5) * w + (size - w) * r.random()),
                                 size - h + int(r.uniform(0 if self.framed else -.4, .25) * h)))
            alpha = layer.getchannel('A')
            mask = np.maximum(mask, np.asarray(alpha))
            picture = Image.composite(layer.convert('RGB'), picture, alpha)
        return Image.fromarray(np.dstack([np.asarray(picture), mask]), 'RGBX')

    def variant(self, r):
        turned = r.random() < .25
        size = int(self.size * 1.2) if turned else self.size
        if self.cutouts and self.backgrounds and r.random() < self.composed:
            picture = self.with_more_people(self.empty(r, size), r, size, r.choice([0] + [1] * 16 + [2] * 4))
        else:
            picture = self.part(*r.choice(r.choices(self.groups, self.shares)[0]), r, size)
            if self.cutouts and r.random() < .12:
                picture = self.with_more_people(picture, r, size, r.choice([1, 1, 2]))
        if turned:
            edge = (size - self.size) // 2
            picture = picture.rotate(r.uniform(-12, 12), Image.BILINEAR)
            picture = picture.crop((edge, edge, edge + self.size, edge + self.size))
        if r.random() < .5:
            picture = picture.transpose(Image.FLIP_LEFT_RIGHT)
        if r.random() < .7:
            picture = tint(picture, r)
        mask = np.asarray(picture.getchannel(3))
        return np.dstack([spoil(picture.convert('RGB'), r, self.size), mask])

    @staticmethod
    def loss(scores, masks):
        """Cross entropy, heavier at the mask's edges, and overlap. 128 means that nobody knows."""
        person, truth = scores[:, 1].float() - scores[:, 0].float(), masks[:, 0] / 255
        known = ((masks[:, 0] - 128).abs() > 2).float()
        weight = torch.ones_like(truth)
        weight[:, 2:-2] += 2 * (truth[:, 4:] - truth[:, :-4]).abs()
        weight[:, :, 2:-2] += 2 * (truth[:, :, 4:] - truth[:, :, :-4]).abs()
        weight *= known
        likely, truth = torch.sigmoid(person) * known, truth * known
        common = (likely * truth).sum((1, 2))
        overlap = (common + 20) / (likely.sum((1, 2)) + truth.sum((1, 2)) - common + 20)
        entropy = F.binary_cross_entropy_with_logits(person, truth, reduction='none')
        return (entropy * weight).sum() / weight.sum() + (1 - overlap).mean()
