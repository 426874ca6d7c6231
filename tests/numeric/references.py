#!/usr/bin/env python3
"""Prints references.inc: values of distributions and special functions, computed by slow methods with 40 digits.

Needs mpmath (Debian's python3-mpmath). Usage: references.py > references.inc
"""
from itertools import count, product

from mpmath import beta, digamma, erfc, exp, expm1, log, loggamma, mp, mpf, pi, polygamma, sqrt

mp.dps = 40
NEGLIGIBLE = mpf(10) ** -38


def fraction(first, terms):
    """Returns 1 / (first - a1 / (b1 - a2 / (b2 - ...))) by Lentz's method. `terms` yields (a, b)."""
    c, d = mpf(10) ** 1000, 1 / first
    value = d
    for a, b in terms:
        d = 1 / (b - a * d)
        c = b - a / c
        value *= c * d
        if abs(c * d - 1) < NEGLIGIBLE:
            return value


def tails(log_tail, lower, log_density):
    """Returns ln Pr(X <= x), ln Pr(X > x) and ln f(x), given one of the tails."""
    rest = log(-expm1(log_tail))
    return (log_tail, rest, log_density) if lower else (rest, log_tail, log_density)


def gamma(x, a):
    x, a = mpf(x), mpf(a)
    slope = a * log(x) - x - loggamma(a)
    if x > a + 1:
        ratio = fraction(x + 1 - a, ((i * (i - a), x + 1 - a + 2 * i) for i in count(1)))
        return tails(slope + log(ratio), False, slope - log(x))
    term = total = 1 / a
    for n in count(1):
        term *= x / (a + n)
        total += term
        if term < total * NEGLIGIBLE:
            return tails(slope + log(total), True, slope - log(x))


def beta_tails(x, a, b):
    x, a, b = mpf(x), mpf(a), mpf(b)
    if x * (a + b) > a:
        upper, lower, density = beta_tails(1 - x, b, a)
        return lower, upper, density
    slope = a * log(x) + b * log(1 - x) + loggamma(a + b) - loggamma(a) - loggamma(b)

    def terms():  # of the continued fraction for I_x(a, b), all with b = 1
        for m in count(1):
            yield (a + m - 1) * (a + b + m - 1) * x / ((a + 2 * m - 2) * (a + 2 * m - 1)), mpf(1)
            yield -m * (b - m) * x / ((a + 2 * m - 1) * (a + 2 * m)), mpf(1)

    return tails(slope + log(fraction(mpf(1), terms()) / a), True, slope - log(x * (1 - x)))


def mixture(mean, component):
    """Returns the logarithms for a mixture of components with Poisson weights."""
    if mean == 0:
        return component(0)
    mean, sums = mpf(mean), [mpf(0)] * 3
    for k in count():
        weight = k * log(mean) - mean - loggamma(k + 1)
        more = [exp(weight + value) for value in component(k)]
        sums = [s + m for s, m in zip(sums, more)]
        if k > mean and all(m < s * mpf(10) ** -25 for s, m in zip(sums, more)):
            break
    small = min(sums[:2])  # the larger one lacks the omitted components
    return tails(log(small), small == sums[0], log(sums[2]))


def chi_square(x, df, nc):
    logs = mixture(mpf(nc) / 2, lambda k: gamma(mpf(x) / 2, mpf(df) / 2 + k))
    return logs[0], logs[1], logs[2] - log(2)


def f(x, ndf, ddf, nc):
    x, ndf, ddf = mpf(x), mpf(ndf), mpf(ddf)
    w = ndf * x / (ndf * x + ddf)
    logs = mixture(mpf(nc) / 2, lambda k: beta_tails(w, ndf / 2 + k, ddf / 2))
    return logs[0], logs[1], logs[2] + log(w * (1 - w) / x)


def normal(x):
    x = mpf(x)
    return tails(log(erfc(abs(x) / sqrt(2)) / 2), x <= 0, -x * x / 2 - log(2 * pi) / 2)


def log_bessel(x, nu):
    """The logarithm of the modified Bessel function of the first kind."""
    term = total = mpf(1)
    for k in count(1):
        term *= x * x / 4 / (k * (k + nu))
        total += term
        if term < total * NEGLIGIBLE:
            return nu * log(x / 2) - loggamma(nu + 1) + log(total)


def points(mean, sd, top=None):
    """Yields doubles from far below to far above the mean."""
    mean, sd = float(mean), float(sd)
    for x in (1e-9 * mean, 0.1 * mean, mean - 6 * sd, mean - sd, mean, mean + 2 * sd, mean + 15 * sd):
        if 0 < x and (top is None or x < top):
            yield x


def print_tails(name, parameters, x, logs):
    values = list(parameters) + [0] * (3 - len(parameters))
    print(f'{{"{name}", {x!r}, {", ".join(map(repr, values))}, {", ".join(mp.nstr(v, 20) for v in logs)}}},')


def print_all_tails():
    print("#ifdef TAILS")
    for x in (-1e5, -60, -37.7, -8, -5, -4.99, -1, -1e-9, 0, 0.3, 2, 5, 9, 40):
        print_tails("normal", (), x, normal(x))
    for a in (0.01, 0.5, 1, 9.5, 40, 120, 68000):
        for x in points(a, sqrt(a)):
            print_tails("gamma", (a,), x, gamma(x, a))
    for a, b in ((0.5, 0.5), (0.5, 3), (0.5, 1e5), (1, 1), (1, 25), (3, 0.5), (25, 3), (25, 400), (400, 400), (400, 1e5),
                 (1e5, 0.5), (1e5, 25), (1e5, 1e5)):
        mean = mpf(a) / (a + b)
        for x in points(mean, sqrt(mean * (1 - mean) / (a + b + 1)), 1):
            print_tails("beta", (a, b), x, beta_tails(x, a, b))
    for df, nc in product((0.3, 1, 50), (0.01, 3, 1200)):
        for x in points(df + nc, sqrt(2 * (df + 2 * nc))):
            print_tails("chi-square", (df, nc), x, chi_square(x, df, nc))
    for (ndf, ddf), nc in product(((1, 200), (5, 3), (60, 200)), (0, 0.5, 30, 700)):
        for x in (1e-6, 0.2, 3 + nc / ndf, 50 + 9 * nc / ndf):
            print_tails("F", (ndf, ddf, nc), x, f(x, ndf, ddf, nc))
    print("#endif")


def print_values():
    functions = {
        "zlgamma": (lambda x: loggamma(x), (1e-300, 1e-5, 0.1, 0.5, 0.99, 1 - 1e-12, 1.4, 1.5, 1.9, 2.5, 3, 7.7, 14.9, 15, 100, 1e9)),
        "zdigama": (digamma, (-30.3, -1.5, -0.999, -1e-3, 1e-8, 0.3, 0.5, 1, 1.4, 1.99, 5, 19.9, 20, 1e6)),
        "ztigama": (lambda x: polygamma(1, x), (-30.5, -1.01, -1e-3, 1e-8, 0.3, 1, 5.5, 6, 25, 25.5, 1e6, 1e40)),
        "zmillsr": (lambda x: exp(x * x / 2) * sqrt(pi / 2) * erfc(x / sqrt(2)), (-12, -3, 0, 1, 4.99, 5, 30, 1e6)),
        "zferfc": (erfc, (-3, -0.4, 0, 1e-9, 0.46, 0.47, 1, 4, 4.01, 10, 25)),
        "zexpm1": (expm1, (-40, -0.5, -0.01, 1e-12, 0.0100001, 3)),
    }
    pairs = {
        "zlbeta": (lambda a, b: log(beta(a, b)),
                   ((1e-3, 0.2), (0.5, 0.5), (2, 20), (14, 14.5), (30, 40), (0.1, 1e6), (500, 1e9), (1e8, 1e8))),
        "zdigamadiff": (lambda x, y: digamma(x) - digamma(y),
                        ((1000000.5, 1e6), (1e6, 1000300.25), (25, 3.5), (0.3, 0.4), (-2.5, 30.25), (5, 5.5))),
        "zibess": (log_bessel,
                   ((0.9, 0), (1, 0), (1, 1), (1.9, 30.5), (10, 3), (15, 0.5), (16.9, 5), (20, 2), (30, 34.9),
                    (30, 40), (500, 31), (700, 40), (1000, 1), (1e5, 400), (3, 1e4), (1e5, 1e5))),
    }
    print("#ifdef VALUES")
    for name, (function, arguments) in functions.items():
        for x in arguments:
            print(f'{{"{name}", {x!r}, 0, {mp.nstr(function(mpf(x)), 20)}}},')
    for name, (function, arguments) in pairs.items():
        for x, y in arguments:
            print(f'{{"{name}", {x!r}, {y!r}, {mp.nstr(function(mpf(x), mpf(y)), 20)}}},')
    print("#endif")


if __name__ == "__main__":
    print("// Generated by references.py.")
    print_all_tails()
    print_values()
