"""Pictures to learn from, and what both kinds of training do to them."""
import os
import zlib

import numpy as np
from PIL import Image, ImageFilter


def name_of(file):
    return os.path.basename(file).rsplit('.', 1)[0]


def is_set_apart(file):
    """Every 16th picture is for choosing weights, never for learning."""
    return zlib.crc32(name_of(file).encode()) % 16 == 0


def read_picture(file, side, mode='RGB'):
    picture = Image.open(file)
    if mode == 'RGB':
        picture.draft('RGB', (side, side))
    picture = picture.convert(mode)
    picture.thumbnail((side, side), Image.BILINEAR)
    return picture


def tint(picture, r):
    """Another exposure, contrast and colour of the light, now and then at dusk. A fourth band stays."""
    gain, gamma, offset = r.uniform(.7, 1.25), np.exp(r.uniform(-.35, .35)), r.uniform(-18, 18)
    if r.random() < .15:
        gain, gamma = r.uniform(.3, .8), np.exp(r.uniform(0, .6))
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
