#!/usr/bin/env python3
"""Trains one of the networks in src/nets/carried_nets.cpp and writes the weights that the library carries.

    train.py photo|video|subject PICTURES OUT [--minutes 60] [--processes 8] [--start WEIGHTS] [--seed 1]

photo and video tell a person from the background, subject finds boxes. PICTURES is described in README.md.
Writes OUT.f16 (for src/nets/weights/) and OUT.pt (to go on from) every few minutes. Runs on the CPU."""
import argparse
import copy
import os
import random
import time

import numpy as np
import torch

from boxes import Boxes
from masks import Masks
from networks import NETWORKS, normalise, read_weights, write_weights


def as_one_vector(tensors):
    """Lays tensors into one vector that processes share, in the order that the convolutions like."""

    def last(t):
        return t.permute(0, 2, 3, 1) if t.dim() == 4 else t

    values, at = torch.cat([last(t.data).reshape(-1) for t in tensors]).share_memory_(), 0
    for t in tensors:
        view = values[at:at + t.numel()].view(last(t).shape)
        t.data = view.permute(0, 3, 1, 2) if t.dim() == 4 else view
        at += t.numel()
    return values


def state(net):
    """Weights, then the statistics of the batch norms."""
    return [*net.parameters(), *(b for b in net.buffers() if b.is_floating_point())]


def pictures_for(kind, folder, size, apart=False):
    return Boxes(folder, size, apart) if kind == 'subject' else Masks(folder, size, kind == 'photo', apart)


def batch_of(data, r, count):
    batch = torch.from_numpy(np.stack([data.variant(r) for _ in range(count)])).permute(0, 3, 1, 2).float()
    return batch[:, :3].contiguous(memory_format=torch.channels_last), batch[:, 3:].contiguous()


def loss_apart(net, apart):
    """On pictures that the network doesn't learn from, always the same."""
    r, losses = random.Random(0), []
    with torch.no_grad():
        for _ in range(12):
            pictures, truth = batch_of(apart, r, 16)
            losses.append(float(apart.loss(net(pictures), truth)))
    return sum(losses) / len(losses)


class Steps:
    """Adam on weights that all processes change, each with its own gradients whenever it has some."""

    def __init__(self, net, args):
        self.net, self.args = net, args
        self.values = as_one_vector(state(net))
        self.mean_net = copy.deepcopy(net).eval()  # the mean of the latest weights: better than any one of them
        self.mean = as_one_vector(state(self.mean_net))
        self.count = sum(p.numel() for p in net.parameters())
        self.first, self.second = [torch.zeros(self.count).share_memory_() for _ in range(2)]
        self.step = torch.zeros(1).share_memory_()

    def take(self, loss, done):
        gradients = torch.autograd.grad(loss, list(self.net.parameters()))
        gradient = torch.cat([(g.permute(0, 2, 3, 1) if g.dim() == 4 else g).reshape(-1) for g in gradients])
        gradient *= min(1, 2 / (float(gradient.norm()) + 1e-6))
        self.step += 1
        step = float(self.step)
        rate = self.args.rate * min(1, step / 400) * (.5 + .5 * np.cos(np.pi * done))
        self.first.mul_(.9).add_(gradient, alpha=.1)
        self.second.mul_(.995).addcmul_(gradient, gradient, value=.005)
        weights = self.values[:self.count]
        weights.mul_(1 - rate * 1e-3)
        weights.addcdiv_(self.first / (1 - .9 ** step), (self.second / (1 - .995 ** step)).sqrt_().add_(1e-8),
                         value=-rate)
        self.mean.lerp_(self.values, max(.0005, 1 / step))


def learn(worker, args, steps, data, apart):
    torch.set_num_threads(1)
    r = random.Random(args.seed * 1000 + worker)
    begin, done, mean, saved = time.time(), 0., None, time.time()
    while done < 1:
        pictures, truth = batch_of(data, r, args.batch)
        with torch.autocast('cpu', torch.bfloat16):
            out = steps.net(pictures)
        loss = data.loss(out, truth)
        steps.take(loss, done)
        mean = loss.item() if mean is None else mean + .01 * (loss.item() - mean)
        done = min(1, (time.time() - begin) / 60 / args.minutes)
        if worker == 0 and (time.time() - saved > 240 or done == 1):
            seen = int(steps.step) * args.batch
            print(f'{done * args.minutes:.1f} minutes, {seen} pictures, loss {mean:.4f}, '
                  f'on pictures set apart {loss_apart(steps.mean_net, apart):.4f}', flush=True)
            torch.save({key: value.clone() for key, value in steps.mean_net.state_dict().items()}, args.out + '.pt')
            write_weights(steps.mean_net, args.out + '.f16')
            saved = time.time()


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('net', choices=NETWORKS)
    parser.add_argument('pictures')
    parser.add_argument('out')
    parser.add_argument('--minutes', type=float, default=60)
    parser.add_argument('--processes', type=int, default=os.cpu_count())
    parser.add_argument('--start', help='weights to go on from: OUT.pt, or a file of src/nets/weights/')
    parser.add_argument('--size', type=int, help='of the pictures; a first run with small ones saves time')
    parser.add_argument('--rate', type=float, default=1e-3)
    parser.add_argument('--batch', type=int, default=8, help='pictures a step')
    parser.add_argument('--seed', type=int, default=1)
    args = parser.parse_args()

    torch.set_num_threads(1)
    torch.manual_seed(args.seed)
    net = NETWORKS[args.net]().to(memory_format=torch.channels_last)
    size = args.size or net.size
    data, apart = [pictures_for(args.net, args.pictures, size, isApart) for isApart in (False, True)]
    if args.start and args.start.endswith('.f16'):
        read_weights(net, args.start)
        normalise(net, batch_of(data, random.Random(args.seed), 64)[0])
    elif args.start:
        net.load_state_dict(torch.load(args.start))
    print(f'at first, on pictures set apart: {loss_apart(net.eval(), apart):.4f}', flush=True)
    steps = Steps(net.train(), args)
    context = torch.multiprocessing.get_context('fork')
    workers = [context.Process(target=learn, args=(i, args, steps, data, apart)) for i in range(args.processes)]
    for worker in workers:
        worker.start()
    for worker in workers:
        worker.join()
        if worker.exitcode:
            raise SystemExit('a process has failed')


if __name__ == '__main__':
    main()
