"""The networks in the order of src/nets/carried_nets.cpp, and their weights as the library carries them."""
import numpy as np
import torch
import torch.nn.functional as F
from torch import nn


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


class Relu6(torch.autograd.Function):
    """x.clamp(0, 6), with a faster way back: that of clamp takes half the time of a training."""

    @staticmethod
    def forward(context, x):
        context.mark_dirty(x.clamp_(0, 6))
        context.save_for_backward(x)
        return x

    @staticmethod
    def backward(context, gradient):
        x, = context.saved_tensors
        return torch.ops.aten.threshold_backward(gradient, x * (6 - x), 0)


relu6 = Relu6.apply


def enlarge(x, size):
    """As F.interpolate does, bilinear with the corners in place, but its way back is faster, too."""
    at = torch.arange(size) * ((x.shape[-1] - 1) / (size - 1))
    shares = (1 - (at[:, None] - torch.arange(x.shape[-1])).abs()).clamp(0).to(x.dtype)
    return (shares @ x.contiguous() @ shares.t()).contiguous(memory_format=torch.channels_last)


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
        return self.out(enlarge(y, x.shape[-1]))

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


def layers(net):
    """Those with weights, in the order of the files."""
    return [m for m in net.modules() if isinstance(m, Conv) or
            isinstance(m, (nn.ConvTranspose2d, nn.Conv2d)) and m.bias is not None]


def write_weights(net, file):
    """Weights and biases in layer order, as 16-bit floats."""
    weights = sum(([*m.folded()] if isinstance(m, Conv) else [m.weight, m.bias] for m in layers(net)), [])
    net.change(weights)
    np.concatenate([w.detach().numpy().ravel() for w in weights]).astype('<f2').tofile(file)


def read_weights(net, file):
    """What write_weights wrote. The batch norms then do nothing but add their bias."""
    tensors = []
    for layer in layers(net):
        if isinstance(layer, Conv):
            layer.norm.running_var.fill_(1 - layer.norm.eps)
            tensors += [layer.conv.weight, layer.norm.bias]
        else:
            tensors += [layer.weight, layer.bias]
    shapes = [torch.zeros(t.shape) for t in tensors]
    net.change(shapes)
    values = torch.from_numpy(np.fromfile(file, '<f2').astype(np.float32))
    parts = [part.view(t.shape) for part, t in zip(values.split([t.numel() for t in shapes]), shapes)]
    net.change_back(parts)
    for tensor, part in zip(tensors, parts):
        tensor.data.copy_(part)


def normalise(net, pictures):
    """After read_weights, to train on: the batch norms get the statistics that their layers have on some pictures."""
    norms, seen = [m.norm for m in layers(net) if isinstance(m, Conv)], {}
    for norm in norms:
        norm.register_forward_pre_hook(lambda norm, x: seen.update({norm: torch.var_mean(x[0], (0, 2, 3), False)}))
    with torch.no_grad():
        net.eval()(pictures)
        for norm in norms:
            norm._forward_pre_hooks.clear()
            norm.running_var[:], norm.running_mean[:] = seen[norm]
            norm.weight[:] = (norm.running_var + norm.eps).sqrt()
            norm.bias += norm.running_mean
