#!/usr/bin/env python3
"""Tells how well weights cut out people, by the steps of the library itself.

    measure.py PICTURES [WEIGHTS] [--certainty]

PICTURES is what train.py learns from: those that it sets apart are used. Or a folder of pictures and masks, see
measure_people.cpp. WEIGHTS is a folder with files named as in src/nets/weights/, which is the default.

--certainty: how sure must the photo network be that a pixel belongs to the person? Tries several factors and shifts of
its scores, by way of its last weights, and writes the best ones into WEIGHTS."""
import argparse
import glob
import itertools
import os
import shutil
import subprocess
import tempfile

import numpy as np

from pictures import is_set_apart, name_of

LAST = 2 * 8 * 3 * 3 + 2  # weights and biases of the photo network's last layer
ROOT = os.path.realpath(os.path.join(os.path.dirname(__file__), '..', '..'))


def lay_out(pictures, folder):
    """The pictures set apart, as measure_people wants them."""
    for file in glob.glob(f'{pictures}/masks/img/*'):
        if is_set_apart(file):
            name = name_of(file)
            os.symlink(os.path.realpath(file), f'{folder}/{name}.jpg')
            os.symlink(os.path.realpath(f'{pictures}/masks/mask/{name}.png'), f'{folder}/{name}.png')


def measure(weights, build, folder):
    """What measure_people prints for a library with these weights."""
    steps = [['cmake', '-G', 'Ninja', '-S', ROOT, '-B', build, '-DQVX_TESTS=OFF', '-DQVX_BENCH=OFF',
              f'-DQVX_WEIGHTS={weights}'], ['ninja', '-C', build, 'measure_people']]
    for step in steps:
        done = subprocess.run(step, capture_output=True, text=True)
        if done.returncode:
            raise SystemExit(done.stdout + done.stderr)
    return subprocess.run([f'{build}/tools/training/measure_people', folder], check=True, capture_output=True,
                          text=True).stdout


def choose_certainty(weights, build, folder):
    """By the mean of portraits and subjects in depth maps, over the groups of pictures."""
    given = np.fromfile(f'{weights}/photo_person.f16', '<f2')
    best = 0, given
    with tempfile.TemporaryDirectory() as trial:
        for name in ('video_person.f16', 'subject.f16'):
            shutil.copy(f'{weights}/{name}', trial)
        for factor, shift in itertools.product((1, 2, 3), (0, .6)):
            changed = given.copy()
            changed[-LAST:] *= np.float16(factor)
            changed[-2:] += np.array([-.5, .5], '<f2') * np.float16(shift)  # background, person
            changed.tofile(f'{trial}/photo_person.f16')
            table = measure(trial, build, folder)
            figures = np.mean([[float(v) for v in line.split()[2:5]] for line in table.splitlines()[1:]], 0)
            print(f'scores x {factor} + {shift}: portrait {figures[0]:.4f}, subject {figures[1]:.4f}, depth {figures[2]:.4f}', flush=True)
            best = max(best, (figures[0] + figures[2], changed), key=lambda pair: pair[0])
    best[1].tofile(f'{weights}/photo_person.f16')


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('pictures')
    parser.add_argument('weights', nargs='?', default=f'{ROOT}/src/nets/weights')
    parser.add_argument('--certainty', action='store_true')
    parser.add_argument('--build', default=f'{ROOT}/build/measure', help='folder for the build')
    args = parser.parse_args()
    weights = os.path.realpath(args.weights)
    with tempfile.TemporaryDirectory() as apart:
        folder = args.pictures
        if os.path.isdir(f'{folder}/masks'):
            lay_out(folder, apart)
            folder = apart
        if args.certainty:
            choose_certainty(weights, args.build, folder)
        print(measure(weights, args.build, folder), end='')


if __name__ == '__main__':
    main()
