#!/usr/bin/env python3
"""Takes the mean of several trained weights, which often does better on new pictures than the best of them.

    mix.py photo|video|subject PICTURES OUT WEIGHTS WEIGHTS...

WEIGHTS and OUT are .f16 files. They must have one origin: runs that began with train.py --start from the same weights,
and these weights themselves."""
import random
import sys

import torch

from networks import NETWORKS, normalise, read_weights, write_weights
from train import batch_of, pictures_for


def main():
    if len(sys.argv) < 6:
        raise SystemExit(__doc__)
    kind, pictures, out, *files = sys.argv[1:]
    nets = [NETWORKS[kind]().eval() for _ in files]
    data, r = pictures_for(kind, pictures, nets[0].size), random.Random(1)
    batches = [batch_of(data, r, 64)[0] for _ in range(8)]
    for net, file in zip(nets, files):
        read_weights(net, file)
        normalise(net, batches[0])
    mean = nets[0]
    for name, value in mean.state_dict().items():
        if value.is_floating_point():
            value.copy_(torch.stack([net.state_dict()[name] for net in nets]).mean(0))
    # The batch norms see other values now.
    for norm in [m for m in mean.modules() if isinstance(m, torch.nn.BatchNorm2d)]:
        norm.reset_running_stats()
        norm.momentum = None  # the mean of all batches
    mean.train()
    with torch.no_grad():
        for batch in batches:
            mean(batch)
    write_weights(mean.eval(), out)


if __name__ == '__main__':
    main()
