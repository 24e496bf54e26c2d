#!/usr/bin/env python3
"""Trains one of the networks in src/nets/carried_nets.cpp and writes the weights that the library carries.

    train.py photo|video|subject PICTURES OUT [--minutes 60] [--processes 8] [--start WEIGHTS] [--seed 1]

photo and video tell a person from the background, subject finds boxes. PICTURES is described in README.md.
Writes OUT.f16 (for src/nets/weights/) and OUT.pt (to go on from). Runs on the CPU, one process a core."""
import argparse
import collections
import csv
import glob
import os
import random
import time

import numpy as np
import torch
import torch.nn.functional as F
from PIL import Image, ImageFilter
from torch import nn

# ---- The networks, in the order of src/nets/carried_nets.cpp ------------------------------------------------


class Conv(nn.Module):
    """A convolution with batch norm, which is folded into its weights in the end, and its activation."""

    def __init__(self, inputs, outputs, kernel=1, stride=1, groups=1, act=None):
        super().__init__()
        self.conv = nn.Conv2d(inputs, outputs, kernel, stride, kernel // 2, groups=groups, bias=False)
        self.norm = nn.BatchNorm2d(outputs, momentum=.03)
        self.act = act
        nn.init.kaiming_normal_(self.conv.weight, mode='fan_out' if groups == 1 else 'fan_in', nonlinearity='relu')

    def forward(self, x):
        x = self.norm(self.conv(x))
        return self.act(x) if self.act else x

    def folded(self):
        factor = self.norm.weight / (self.norm.running_var + self.norm.eps).sqrt()
        return self.conv.weight * factor[:, None, None, None], self.norm.bias - self.norm.running_mean * factor


def leaky(x):
    return F.leaky_relu(x, .1)


def relu6(x):
    return x.clamp(0, 6)


def double(inputs, outputs):
    return nn.ConvTranspose2d(inputs, outputs, 2, 2)


class Mix(nn.Module):
    def __init__(self, inputs, squeezed, expanded, outputs, kernel=1, stride=1):
        super().__init__()
        self.squeeze = Conv(inputs, squeezed, act=F.relu)
        self.point = Conv(squeezed, expanded, act=F.relu)
        self.around = Conv(squeezed, expanded, 3, act=F.relu)
        self.join = Conv(2 * expanded, outputs, kernel, stride)

    def forward(self, x):
        x = self.squeeze(x)
        return self.join(torch.cat([self.point(x), self.around(x)], 1))


class Surroundings(nn.Module):
    def __init__(self, channels):
        super().__init__()
        self.join = Conv(3 * channels, channels)

    def forward(self, x):
        return self.join(torch.cat([x, F.max_pool2d(x, 3, 1, 1), F.max_pool2d(x, 5, 1, 2)], 1))


class VideoPerson(nn.Module):
    size, stages = 160, [(160, 1.)]

    def __init__(self):
        super().__init__()
        self.first = Conv(3, 8, 3, 2, act=F.relu)
        self.x80 = Mix(8, 8, 8, 12)
        self.x40 = nn.Sequential(Mix(12, 12, 16, 24), *[Mix(24, 12, 16, 24) for _ in range(2)])
        self.x20 = nn.Sequential(Mix(24, 16, 24, 40), *[Mix(40, 16, 24, 40) for _ in range(4)], Surroundings(40))
        self.x10 = nn.Sequential(Mix(40, 16, 24, 48, 3, 2), Mix(48, 24, 32, 64),
                                 *[Mix(64, 24, 32, 64) for _ in range(3)], Surroundings(64))
        self.score10, self.up10 = Conv(64, 4), double(4, 1)
        self.score20, self.up20 = Conv(40, 4), double(5, 1)
        self.score40, self.up40 = Conv(24, 21), double(22, 2)
        self.score80, self.up80 = Conv(12, 5), double(7, 2)

    def forward(self, x):
        x80 = self.x80(self.first((x - 128) / 128))
        x40 = self.x40(F.max_pool2d(x80, 2))
        x20 = self.x20(F.max_pool2d(x40, 2))
        y = self.up10(self.score10(self.x10(x20)))
        y = self.up20(torch.cat([self.score20(x20), y], 1))
        y = self.up40(torch.cat([self.score40(x40), y], 1))
        return self.up80(torch.cat([self.score80(x80), y], 1))

    def change(self, weights):
        """The library gives bytes less 128, and a fourth plane that has no say."""
        weights[0] = torch.cat([weights[0] / 128, torch.zeros(8, 1, 3, 3)], 1)

    def change_back(self, weights):
        weights[0] = weights[0][:, :3] * 128


class Residual(nn.Module):
    def __init__(self, inputs, factor, outputs, stride=1):
        super().__init__()
        wide = factor * inputs
        self.widen = Conv(inputs, wide, act=relu6)
        self.around = Conv(wide, wide, 3, stride, groups=wide, act=relu6)
        self.join = Conv(wide, outputs)
        self.adds = stride == 1 and inputs == outputs

    def forward(self, x):
        y = self.join(self.around(self.widen(x)))
        return x + y if self.adds else y


class PhotoPerson(nn.Module):
    size, stages = 320, [(160, .45), (224, .3), (320, .25)]

    def __init__(self):
        super().__init__()
        self.first = nn.Sequential(Conv(3, 8, 3, 2, act=relu6), Conv(8, 8, 3, groups=8, act=relu6), Conv(8, 8))
        self.x80 = nn.Sequential(Residual(8, 3, 12, 2), Residual(12, 3, 12))
        self.x40 = nn.Sequential(Residual(12, 4, 16, 2), Residual(16, 4, 16), Residual(16, 4, 16))
        widths = [32, 32, 32, 32, 40, 40, 40, 48, 48, 48, 64]
        self.x20 = nn.Sequential(Residual(16, 4, 32, 2), *[Residual(a, 4, b) for a, b in zip(widths, widths[1:])])
        self.score20, self.up20 = Conv(64, 32, act=F.relu), double(32, 16)
        self.score40, self.join40, self.up40 = Conv(16, 16), Conv(32, 16, 3, act=F.relu), double(16, 8)
        self.score80, self.join80, self.smooth = Conv(12, 8), Conv(16, 8, 3, act=F.relu), Conv(8, 8, 3, act=F.relu)
        self.out = nn.Conv2d(8, 2, 3, 1, 1)

    def forward(self, x):
        x80 = self.x80(self.first(x.flip(1) / 127.5 - 1))  # the library gives B, G, R
        x40 = self.x40(x80)
        y = self.up20(self.score20(self.x20(x40)))
        y = self.up40(self.join40(torch.cat([self.score40(x40), y], 1)))
        y = self.smooth(self.join80(torch.cat([self.score80(x80), y], 1)))
        return self.out(F.interpolate(y, size=x.shape[2:], mode='bilinear', align_corners=True))

    def change(self, weights):
        """The first layer makes 2x - 1 of the library's 0 to 1."""
        weights[:0] = [torch.full((3, 1, 1, 1), 2.), torch.full((3,), -1.)]

    def change_back(self, weights):
        del weights[:2]


class Add(nn.Module):
    """The activation comes before or after the sum."""

    def __init__(self, channels, squeezed, after):
        super().__init__()
        self.squeeze = Conv(channels, squeezed, act=leaky)
        self.around = Conv(squeezed, channels, 3, act=None if after else leaky)
        self.after = after

    def forward(self, x):
        y = x + self.around(self.squeeze(x))
        return leaky(y) if self.after else y


class PointAndAround(nn.Module):
    def __init__(self, inputs, channels):
        super().__init__()
        self.point, self.around = Conv(inputs, channels, act=leaky), Conv(inputs, channels, 3, act=leaky)

    def forward(self, x):
        return torch.cat([self.point(x), self.around(x)], 1)


class Subject(nn.Module):
    size, stages = 256, [(256, 1.)]
    anchors = np.array([(175, 210), (91, 189), (91, 100), (49, 146), (21, 46), (44, 74)], np.float32)
    grids = 8, 16

    def __init__(self):
        super().__init__()

        def conv(inputs, outputs, kernel=1, stride=1):
            return Conv(inputs, outputs, kernel, stride, act=leaky)

        self.x16 = nn.Sequential(
            conv(3, 8, 3, 2), conv(8, 16, 3, 2), Add(16, 8, True), conv(16, 32, 3, 2), Add(32, 16, True),
            Add(32, 16, False), conv(32, 64, 3, 2), *[Add(64, 32, after) for after in (True, False, True, False)])
        self.x8 = nn.Sequential(conv(64, 96, 3, 2), Add(96, 48, False), Add(96, 48, True), Add(96, 48, False),
                                conv(96, 48), PointAndAround(48, 48), Conv(96, 64))
        self.large, self.outLarge = conv(64, 96, 3), nn.Conv2d(96, 18, 1)
        self.coarse, self.fine, self.coarseToo = conv(64, 32), Conv(64, 32), Conv(32, 32)
        self.small = nn.Sequential(conv(64, 48), PointAndAround(48, 32), Conv(64, 48), conv(48, 64, 3), conv(64, 64),
                                   conv(64, 64, 3))
        self.outSmall = nn.Conv2d(64, 18, 1)
        for out in (self.outLarge, self.outSmall):
            nn.init.normal_(out.weight, std=.01)
            nn.init.constant_(out.bias, 0)
            out.bias.data[4::6] = -4  # at first, nothing is a subject

    def forward(self, x):
        x16 = self.x16(x / 255)
        x8 = self.x8(x16)
        coarse = F.interpolate(self.coarse(x8), scale_factor=2, mode='nearest')
        small = self.small(torch.cat([self.fine(x16), self.coarseToo(coarse)], 1))
        return self.outLarge(self.large(x8)), self.outSmall(small)

    def change(self, weights):
        pass

    change_back = change


NETWORKS = {'photo': PhotoPerson, 'video': VideoPerson, 'subject': Subject}


def write_weights(net, name):
    """Weights and biases in layer order, as 16-bit floats."""
    weights = []
    for module in net.modules():
        if isinstance(module, Conv):
            weights += module.folded()
        elif isinstance(module, (nn.ConvTranspose2d, nn.Conv2d)) and module.bias is not None:
            weights += [module.weight, module.bias]
    net.change(weights)
    np.concatenate([w.detach().numpy().ravel() for w in weights]).astype('<f2').tofile(name + '.f16')


def read_weights(net, name, data, r):
    """Goes on from a file of write_weights. Batch norm gets the statistics that its layers have on some pictures."""
    layers = [m for m in net.modules() if isinstance(m, Conv) or isinstance(m, (nn.ConvTranspose2d, nn.Conv2d)) and m.bias is not None]
    tensors = sum(([m.conv.weight, m.norm.bias] if isinstance(m, Conv) else [m.weight, m.bias] for m in layers), [])
    values = torch.from_numpy(np.fromfile(name, '<f2').astype(np.float32))
    shapes = [torch.zeros(t.shape) for t in tensors]
    net.change(shapes)
    parts = [part.view(t.shape) for part, t in zip(values.split([t.numel() for t in shapes]), shapes)]
    net.change_back(parts)
    for tensor, part in zip(tensors, parts):
        tensor.data.copy_(part)
    norms = [m.norm for m in layers if isinstance(m, Conv)]
    seen = {}
    for norm in norms:
        norm.running_var.fill_(1 - norm.eps)
        norm.register_forward_pre_hook(lambda norm, x: seen.update({norm: torch.var_mean(x[0], (0, 2, 3), False)}))
    pictures = torch.from_numpy(np.stack([data.variant(r)[..., :3] for _ in range(64)])).permute(0, 3, 1, 2).float()
    with torch.no_grad():
        net.eval()(pictures)
        for norm in norms:
            norm._forward_pre_hooks.clear()
            norm.running_var[:], norm.running_mean[:] = seen[norm]
            norm.weight[:] = (norm.running_var + norm.eps).sqrt()
            norm.bias += norm.running_mean
    net.train()


# ---- Pictures -------------------------------------------------------------------------------------------------
# A variant is size x size x 4 bytes: red, green, blue and the mask, or in place of the mask a list of boxes.


def read_picture(file, side, mode='RGB'):
    picture = Image.open(file)
    if mode == 'RGB':
        picture.draft('RGB', (side, side))
    picture = picture.convert(mode)
    picture.thumbnail((side, side), Image.BILINEAR)
    return picture


def name_of(file):
    return os.path.basename(file).rsplit('.', 1)[0]


def tint(picture, r):
    """Another exposure, contrast and colour of the light. A fourth band stays."""
    gain, gamma, offset = r.uniform(.7, 1.25), np.exp(r.uniform(-.35, .35)), r.uniform(-18, 18)
    tones = (np.arange(256) / 255) ** gamma
    curves = [np.clip(255 * gain * r.uniform(.9, 1.1) * tones + offset, 0, 255).astype(int).tolist() for _ in range(3)]
    return picture.point(sum(curves, []) + list(range(256)) * (len(picture.getbands()) - 3))


def spoil(picture, r, size):
    """Black and white, blur and noise, now and then."""
    kind = r.random()
    if kind < .06:
        picture = picture.convert('L').convert('RGB')
    elif kind < .2:
        picture = picture.filter(ImageFilter.GaussianBlur(r.uniform(.3, 1.3) * size / 160))
    pixels = np.asarray(picture)
    if r.random() < .2:
        noise = np.random.default_rng(r.getrandbits(32)).standard_normal((size, size, 1), np.float32)
        pixels = np.clip(pixels + noise * r.uniform(2, 14), 0, 255).astype(np.uint8)
    return pixels


class Masks:
    def __init__(self, folder, size, framed):
        """framed: the network also gets what the subject detector frames."""
        self.size, self.framed, side = size, framed, int(1.6 * size)
        groups = collections.defaultdict(list)
        for file in sorted(glob.glob(f'{folder}/masks/img/*')):
            picture = read_picture(file, side)
            mask = Image.open(f'{folder}/masks/mask/{name_of(file)}.png').convert('L')
            mask = mask.resize(picture.size, Image.BILINEAR)
            box = mask.point(lambda v: 255 * (v > 127)).getbbox()
            if box:
                groups[name_of(file).split('_')[0]].append((np.dstack([picture, mask]), box))
        self.groups = list(groups.values())
        self.shares = [len(group) ** .6 for group in self.groups]  # small sources come more often than their share
        self.backgrounds = [np.asarray(read_picture(f, side)) for f in sorted(glob.glob(f'{folder}/masks/back/*'))]
        self.cutouts = [np.asarray(read_picture(f, side, 'RGBA')) for f in sorted(glob.glob(f'{folder}/masks/cut/*'))]

    def part(self, pixels, box, r, size):
        """The whole picture, the person's box, or a part around the person: from a portrait to a small figure."""
        height, width = pixels.shape[:2]
        x0, y0, x1, y1 = box
        w, h = x1 - x0, y1 - y0
        if r.random() < .5:
            edges = [r.uniform(0, .08) for _ in range(4)]
            cut = width * edges[0], height * edges[1], width * (1 - edges[2]), height * (1 - edges[3])
        elif self.framed and r.random() < .6:
            margins = [.1 * max(w, h) * r.uniform(-.3, 2.2) for _ in range(4)]
            cut = (max(0, x0 - margins[0]), max(0, y0 - margins[1]), min(width, x1 + margins[2]),
                   min(height, y1 + margins[3]))
        else:
            wide = max(24, max(w, .45 * h) * np.exp(r.uniform(np.log(.7), np.log(2.5))) * r.uniform(.85, 1.2))
            wide = min(width, wide)
            high = min(height, max(24, wide * r.uniform(.75, 1.4)))
            cx = x0 + w * r.uniform(.3, .7)
            cy = y0 + (min(h, high) * r.uniform(.3, .6) if r.random() < .7 else h * r.random())
            left, top = min(max(0, cx - wide / 2), width - wide), min(max(0, cy - high / 2), height - high)
            cut = left, top, left + wide, top + high
        # Not RGBA: resizing would blacken what is outside the mask.
        return Image.fromarray(pixels, 'RGBX').resize((size, size), Image.BILINEAR, cut)

    def pasted(self, r, size):
        """One or two cut-outs, sometimes none, in front of a picture without people."""
        background = r.choice(self.backgrounds)
        height, width = background.shape[:2]
        share = r.uniform(.5, 1)
        left, top = r.uniform(0, width * (1 - share)), r.uniform(0, height * (1 - share))
        cut = left, top, left + width * share, top + height * share
        picture = tint(Image.fromarray(background), r).resize((size, size), Image.BILINEAR, cut)
        if r.random() < .5:
            picture = picture.filter(ImageFilter.BoxBlur(r.uniform(0, 4) * size / 160))
        mask = np.zeros((size, size), np.uint8)
        for _ in range(r.choice([0] + [1] * 16 + [2] * 4)):
            person = Image.fromarray(r.choice(self.cutouts))
            scale = r.uniform(.4, 1.3) * size / person.height
            w, h = max(8, int(person.width * scale * r.uniform(.85, 1.2))), max(8, int(person.height * scale))
            person = tint(person.resize((w, h), Image.BILINEAR), r)
            if r.random() < .5:
                person = person.transpose(Image.FLIP_LEFT_RIGHT)
            layer = Image.new('RGBA', (size, size))
            layer.paste(person, (int(r.uniform(-.5, .5) * w + (size - w) * r.random()),
                                 size - h + int(r.uniform(0, .25) * h)))
            alpha = layer.getchannel('A')
            mask = np.maximum(mask, np.asarray(alpha))
            picture = Image.composite(layer.convert('RGB'), picture, alpha)
        return Image.fromarray(np.dstack([np.asarray(picture), mask]), 'RGBX')

    def variant(self, r):
        turned = r.random() < .25
        size = int(self.size * 1.2) if turned else self.size
        if self.cutouts and self.backgrounds and r.random() < .15:
            picture = self.pasted(r, size)
        else:
            picture = self.part(*r.choice(r.choices(self.groups, self.shares)[0]), r, size)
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
        """Cross entropy, heavier at the mask's edges, and overlap."""
        person, truth = scores[:, 1].float() - scores[:, 0].float(), masks[:, 0] / 255
        weight = torch.ones_like(truth)
        weight[:, 2:-2] += 2 * (truth[:, 4:] - truth[:, :-4]).abs()
        weight[:, :, 2:-2] += 2 * (truth[:, :, 4:] - truth[:, :, :-4]).abs()
        likely = torch.sigmoid(person)
        common = (likely * truth).sum((1, 2))
        overlap = (common + 20) / (likely.sum((1, 2)) + truth.sum((1, 2)) - common + 20)
        entropy = F.binary_cross_entropy_with_logits(person, truth, reduction='none')
        return (entropy * weight).sum() / weight.sum() + .5 * (1 - overlap).mean()


class Boxes:
    most = 8  # subjects a picture

    def __init__(self, folder, size):
        self.size, side = size, int(1.25 * size)
        boxes = collections.defaultdict(list)
        for name, *box in csv.reader(open(f'{folder}/boxes/boxes.csv')):
            boxes[name].append([float(v) for v in box])
        self.pictures = [(np.asarray(read_picture(file, side)),
                          np.array(boxes.get(os.path.basename(file), []), np.float32).reshape(-1, 4))
                         for file in sorted(glob.glob(f'{folder}/boxes/img/*'))]
        # Sources that come without boxes show one person a picture: the mask tells where.
        sources = {name.split('_')[0] for name in boxes}
        for file in sorted(glob.glob(f'{folder}/masks/img/*')):
            if name_of(file).split('_')[0] in sources:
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

    def variant(self, r):
        """One picture, or four beside each other."""
        out, half = np.zeros((self.size, self.size, 4), np.uint8), self.size // 2
        if r.random() < .1:
            boxes = []
            for x, y in ((0, 0), (half, 0), (0, half), (half, half)):
                out[y:y + half, x:x + half, :3], found = self.part(r, half)
                boxes.append(found + [x, y, x, y])
            boxes = np.concatenate(boxes)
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
            scores, truth = scores[there > 0], truth[there > 0]
            centre = entropy(scores[:, :2], truth[:, :2]).sum(1)
            extent = F.smooth_l1_loss(scores[:, 2:4], truth[:, 2:4], reduction='none', beta=.1).sum(1)
            kind = .1 * entropy(scores[:, 5], truth[:, 4])
            total = total + ((centre + 2 * extent) * truth[:, 5] + kind).sum() / count
        return total


# ---- Training -------------------------------------------------------------------------------------------------


def as_one_vector(tensors):
    """Lays parameters and their gradients into one vector each, in the order that the convolutions like."""

    def last(t):
        return t.permute(0, 2, 3, 1) if t.dim() == 4 else t

    values = torch.cat([last(t.data).reshape(-1) for t in tensors])
    gradients, at = torch.zeros_like(values), 0
    for t in tensors:
        views = [v[at:at + t.numel()].view(last(t).shape) for v in (values, gradients)]
        t.data, t.grad = [v.permute(0, 3, 1, 2) if t.dim() == 4 else v for v in views]
        at += t.numel()
    return values, gradients


def train(worker, args, net, data, minutes, is_last, shared, gate):
    """Each process takes steps of its own (Adam, bfloat16); every fourth, all go on from their mean."""
    torch.set_num_threads(1)
    r = random.Random(args.seed * 1000 + worker)
    values, gradients = as_one_vector(list(net.parameters()))
    count, first, second = len(values), torch.zeros_like(values), torch.zeros_like(values)
    begin, done, step, mean = time.time(), 0., 0, 0.
    while done < 1:
        batch = torch.from_numpy(np.stack([data.variant(r) for _ in range(args.batch)])).permute(0, 3, 1, 2).float()
        with torch.autocast('cpu', torch.bfloat16):
            out = net(batch[:, :3].contiguous(memory_format=torch.channels_last))
        loss = data.loss(out, batch[:, 3:].contiguous())
        gradients.zero_()
        loss.backward()
        gradients *= min(1, 2 / (float(gradients.norm()) + 1e-6))
        step += 1
        mean += (loss.item() - mean) * max(.02, 1 / step)
        rate = args.rate * min(1, step / 200) * (.5 + .5 * np.cos(np.pi * done) if is_last else 1)
        first.mul_(.9).add_(gradients, alpha=.1)
        second.mul_(.99).addcmul_(gradients, gradients, value=.01)
        values.mul_(1 - rate * 1e-4)
        values.addcdiv_(first / (1 - .9 ** step), (second / (1 - .99 ** step)).sqrt_().add_(1e-8), value=-rate)
        if step % 4:
            continue
        shared[worker] = torch.cat([values, first, second, torch.tensor([(time.time() - begin) / 60 / minutes])])
        gate.wait()
        common = shared.mean(0)
        gate.wait()
        values.copy_(common[:count])
        first.copy_(common[count:2 * count])
        second.copy_(common[2 * count:-1])
        done = min(1, float(common[-1]))
        if worker == 0 and (step % 200 == 0 or done == 1):
            seen = step * args.batch * args.processes
            print(f'{seen} pictures, {done * minutes:.1f} minutes, loss {mean:.4f}', flush=True)
            torch.save({key: value.clone() for key, value in net.state_dict().items()}, args.out + '.pt')


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('net', choices=NETWORKS)
    parser.add_argument('pictures')
    parser.add_argument('out')
    parser.add_argument('--minutes', type=float, default=60)
    parser.add_argument('--processes', type=int, default=os.cpu_count())
    parser.add_argument('--start', help='weights to go on from: OUT.pt of an earlier run, or a file of src/nets/weights/')
    parser.add_argument('--stages', help='SIZE:SHARE,... of the minutes; the learning rate falls in the last')
    parser.add_argument('--rate', type=float, default=2.5e-3)
    parser.add_argument('--batch', type=int, default=8, help='pictures a process')
    parser.add_argument('--seed', type=int, default=1)
    args = parser.parse_args()

    torch.set_num_threads(1)
    torch.manual_seed(args.seed)
    net = NETWORKS[args.net]().to(memory_format=torch.channels_last)
    if args.start and not args.start.endswith('.f16'):
        net.load_state_dict(torch.load(args.start))
    stages = net.stages
    if args.stages:
        stages = [(int(size), float(share)) for size, share in (stage.split(':') for stage in args.stages.split(','))]
    context = torch.multiprocessing.get_context('fork')
    for size, share in stages:
        if args.net == 'subject':
            data = Boxes(args.pictures, size)
        else:
            data = Masks(args.pictures, size, args.net == 'photo')
        if args.start and args.start.endswith('.f16') and (size, share) == stages[0]:
            read_weights(net, args.start, data, random.Random(args.seed))
        shared = torch.zeros(args.processes, 3 * sum(p.numel() for p in net.parameters()) + 1).share_memory_()
        minutes = args.minutes * share / sum(share for _, share in stages)
        rest = args, net, data, minutes, (size, share) == stages[-1], shared, context.Barrier(args.processes)
        workers = [context.Process(target=train, args=(worker, *rest)) for worker in range(args.processes)]
        for worker in workers:
            worker.start()
        for worker in workers:
            worker.join()
            if worker.exitcode:
                raise SystemExit('a process has failed')
        net.load_state_dict(torch.load(args.out + '.pt'))
    write_weights(net.eval(), args.out)


if __name__ == '__main__':
    main()
