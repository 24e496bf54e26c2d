#!/usr/bin/env python3
"""Tells how well weights cut out people, by the steps of the library itself.

    measure.py PICTURES [WEIGHTS] [--tune]

PICTURES is what train.py learns from: those that it sets apart are used. Or a folder of pictures and masks, see
measure_people.cpp. WEIGHTS is a folder with files named as in src/nets/weights/, which is the default.

--tune: how sure must the networks be that something belongs to the person? Tries several answers, by way of the
weights of their last layers, and writes the best ones into WEIGHTS. Do it with newly trained weights."""
import argparse
import glob
import itertools
import os
import shutil
import subprocess
import tempfile

import numpy as np
import torch

from networks import NETWORKS, Subject, read_weights, write_weights
from pictures import is_set_apart, name_of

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
    steps = [['cmake', '-G', 'Ninja', '-S', ROOT, '-B', build, '-DQVX_TESTS=OFF', f'-DQVX_WEIGHTS={weights}'],
             ['ninja', '-C', build, 'measure_people']]
    for step in steps:
        done = subprocess.run(step, capture_output=True, text=True)
        if done.returncode:
            raise SystemExit(done.stdout + done.stderr)
    return subprocess.run([f'{build}/tools/training/measure_people', folder], check=True, capture_output=True,
                          text=True).stdout


def adjust(net, factor, shift):
    """Makes the photo network surer by the factor, and moves it towards the person by the shift; or the subject
    detector, which knows only a shift, towards finding more."""
    with torch.no_grad():
        if isinstance(net, Subject):
            for out in (net.outLarge, net.outSmall):
                out.bias[4::6] += shift
        else:
            net.out.weight *= factor
            net.out.bias[:] = factor * net.out.bias + torch.tensor([-shift / 2, shift / 2])


def tune(weights, build, folder):
    """Changes the last layers of both networks to what gives the best mean of all figures."""
    for kind, file, choices in (('photo', 'photo_person.f16', itertools.product((1, 2, 3), (0, .3, .6))),
                                ('subject', 'subject.f16', itertools.product([1], np.arange(0, 3.1, .5)))):
        best = 0, None
        with tempfile.TemporaryDirectory() as trial:
            for name in os.listdir(weights):
                shutil.copy(f'{weights}/{name}', trial)
            for factor, shift in choices:
                net = NETWORKS[kind]().eval()
                read_weights(net, f'{weights}/{file}')
                adjust(net, factor, shift)
                write_weights(net, f'{trial}/{file}')
                table = measure(trial, build, folder)
                figures = np.mean([[float(v) for v in line.split()[2:5]] for line in table.splitlines()[1:]], 0)
                print(f'{kind} x {factor} + {shift:.1f}: portrait {figures[0]:.4f}, subject {figures[1]:.4f}, '
                      f'depth {figures[2]:.4f}', flush=True)
                best = max(best, (figures.mean(), net), key=lambda pair: pair[0])
        write_weights(best[1], f'{weights}/{file}')


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('pictures')
    parser.add_argument('weights', nargs='?', default=f'{ROOT}/src/nets/weights')
    parser.add_argument('--tune', action='store_true')
    parser.add_argument('--build', default=f'{ROOT}/build/measure', help='folder for the build')
    args = parser.parse_args()
    weights = os.path.realpath(args.weights)
    with tempfile.TemporaryDirectory() as apart:
        folder = args.pictures
        if os.path.isdir(f'{folder}/masks'):
            lay_out(folder, apart)
            folder = apart
        if args.tune:
            tune(weights, args.build, folder)
        print(measure(weights, args.build, folder), end='')


if __name__ == '__main__':
    main()
