#!/usr/bin/env python3
"""Prints contrived_designs.inc: type III tests of small linear models, computed exactly with fractions.

The designs have empty cells, covariates whose values differ widely between levels, and collinear effects. The C++ test
generates the same designs from their seeds. Usage: contrived_designs.py 1-80 258 ... > contrived_designs.inc
"""
import sys
from fractions import Fraction

EFFECTS = ["g", "h", "x", "z", "gh", "xg", "xh", "zg", "zh", "xgh"]


class Random:
    def __init__(self, seed):
        self.state = seed

    def below(self, count):
        self.state = (self.state * 6364136223846793005 + 1442695040888963407) % 2**64
        return (self.state >> 33) % count


def make(seed):
    """Returns the effects and the rows of g, h, x, z and y. The last three are in sixteenths."""
    random = Random(seed)
    levels = 2 + random.below(3), 2 + random.below(2)
    spacing = [0, 16, 80, 16 * 10**3, 16 * 10**6, 16 * 10**9][random.below(6)]
    origin = [0, 16 * 100, 16 * 10**6, 16 * 10**9][random.below(4)]
    slope, is_free = random.below(4), random.below(4) == 0
    xs, zs = [[[(random.below(19) - 9) * spacing for _ in range(4)] for _ in levels] for _ in "xz"]
    is_empty = [random.below(6) == 0 for _ in range(12)]
    rows = []
    for _ in range(16 + random.below(25)):
        g, h = (random.below(count) for count in levels)
        x = random.below(128) + xs[0][g] + xs[1][h] + origin
        z = zs[0][g] + zs[1][h] + slope * x + (random.below(128) if is_free else 0)
        y = random.below(256) + 16 * g
        if not is_empty[3 * g + h]:
            rows.append((g, h, x, z, y))
    effects = []
    for _ in range(2 + random.below(5)):
        effect = EFFECTS[random.below(len(EFFECTS))]
        if effect not in effects:
            effects.append(effect)
    return effects, rows


def columns_of(effect, rows):
    """Returns one design column for each cell of the class variables of the effect."""
    keys = [tuple(row["ghxzy".index(name)] for name in effect if name in "gh") for row in rows]
    values = []
    for row in rows:
        value = Fraction(1)
        for name in effect:
            if name in "xz":
                value *= Fraction(row["ghxzy".index(name)], 16)
        values.append(value)
    return [[value if key == cell else Fraction() for key, value in zip(keys, values)] for cell in sorted(set(keys))]


def reduce(rows):
    """Returns the reduced row echelon form without zero rows, and the columns of its pivots."""
    rows, pivots = [list(row) for row in rows], []
    for column in range(len(rows[0]) if rows else 0):
        done = len(pivots)
        found = next((i for i in range(done, len(rows)) if rows[i][column]), None)
        if found is None:
            continue
        rows[done], rows[found] = rows[found], rows[done]
        rows[done] = [value / rows[done][column] for value in rows[done]]
        for i, row in enumerate(rows):
            if i != done and row[column]:
                rows[i] = [a - row[column] * b for a, b in zip(row, rows[done])]
        pivots.append(column)
    return rows[: len(pivots)], pivots


def dot(a, b):
    return sum((x * y for x, y in zip(a, b) if x and y), Fraction())


def combinations_without(rows, values):
    """Returns a basis of the linear combinations of `rows` for which the same combination of `values` is 0."""
    if not rows:
        return []
    if not values[0]:
        return rows
    reduced, pivots = reduce(zip(*values))
    combinations = []
    for free in set(range(len(rows))) - set(pivots):
        weights = [Fraction()] * len(rows)
        weights[free] = Fraction(1)
        for row, pivot in zip(reduced, pivots):
            weights[pivot] = -row[free]
        combinations.append([dot(weights, column) for column in zip(*rows)])
    return combinations


def test(effects, rows):
    """Returns the rank of the design, the residual sum of squares, and df and sum of squares of each effect."""
    response = [Fraction(row[4], 16) for row in rows]
    columns, ranges = [[Fraction(1)] * len(rows)], []
    for effect in effects:
        first = len(columns)
        columns += columns_of(effect, rows)
        ranges.append(range(first, len(columns)))
    functions, basis = reduce(zip(*columns))  # estimable functions of the parameters
    rank = len(basis)
    products = [
        [dot(columns[i], columns[k]) for k in basis] + [Fraction(i == k) for k in basis] + [dot(columns[i], response)]
        for i in basis
    ]
    inverse = [row[rank:] for row in reduce(products)[0]]
    estimates = [row.pop() for row in inverse]
    residual = dot(response, response) - dot(estimates, [row[-1] for row in products])
    tests = []
    for effect, tested in zip(effects, ranges):
        others, containing = [0], []
        for other, range_of_other in zip(effects, ranges):
            is_containing = set(effect) < set(other) and set(other) - set(effect) <= set("gh")
            if other != effect:
                (containing if is_containing else others).extend(range_of_other)
        free = combinations_without(functions, [[row[i] for i in others] for row in functions])
        known = combinations_without(free, [[row[i] for i in tested] for row in free])
        hypothesis = combinations_without(free, [[dot(row, each) for each in known] for row in free])
        hypothesis = [[row[i] for i in basis] for row in hypothesis]
        covariance = [[dot(row, line) for line in inverse] for row in hypothesis]
        values = [dot(row, estimates) for row in hypothesis]
        solved = reduce([dot(row, each) for each in hypothesis] + [value] for row, value in zip(covariance, values))[0]
        tests.append((len(hypothesis), dot(values, [row[-1] for row in solved])))
    return rank, residual, tests


def main():
    print("// Generated by contrived_designs.py.")
    for word in sys.argv[1:]:
        first, _, last = word.partition("-")
        for seed in range(int(first), int(last or first) + 1):
            effects, rows = make(seed)
            if len({row[0] for row in rows}) < 2 or len({row[1] for row in rows}) < 2:
                continue
            rank, residual, tests = test(effects, rows)
            if len(rows) < rank + 3:
                continue
            cells = ", ".join(f"{{{df}, {float(squares):.12g}}}" for df, squares in tests)
            print(f"{{{seed}, {rank}, {float(residual):.12g}, {{{cells}}}}},")


if __name__ == "__main__":
    main()
