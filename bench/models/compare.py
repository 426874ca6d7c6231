#!/usr/bin/python3
"""Compares the models of the command line with those of scikit-learn, all with their defaults, on public data.

  apt-get install python3-sklearn r-cran-mlbench
  build/bin/zoltserver & PATH=$PWD/build/bin:$PATH bench/models/compare.py [DATA...] > bench/models/errors.md
"""
import csv
import io
import os
import subprocess
import sys
import tempfile
import warnings

import numpy as np
from sklearn import datasets, ensemble, neural_network, pipeline, preprocessing, tree
from sklearn.model_selection import KFold

# Tables of R's mlbench with numbers as inputs, and their targets
of_r = {
    'BostonHousing': 'medv', 'Ionosphere': 'Class', 'LetterRecognition': 'lettr', 'PimaIndiansDiabetes': 'diabetes',
    'Satellite': 'classes', 'Sonar': 'Class', 'Vehicle': 'Class', 'Vowel': 'Class',
}
of_sklearn = ['breast_cancer', 'diabetes', 'digits', 'wine']
large = 5000  # rows
about = """# Errors of models with their defaults

Percent of wrong classes, or the root of the mean squared error in standard deviations of the target (BostonHousing and
diabetes). Rows are predicted by models that haven't seen them: each tenth of the rows by the others, or each fifth of
large tables. `compare.py` makes this table. Networks of scikit-learn get scaled inputs, as it recommends.
"""


def read(name):
    """Inputs and target; classes are texts."""
    if name in of_sklearn:
        data = getattr(datasets, 'load_' + name)()
        isClass = name != 'diabetes'
        return data.data, np.array([f'c{y}' for y in data.target]) if isClass else data.target
    script = f'library(mlbench); data({name}); d <- {name}; i <- names(d) != "{of_r[name]}"; ' \
        f'write.csv(cbind(sapply(d[i], function(x) as.numeric(as.character(x))), target = as.character(d[!i][[1]])),' \
        ' row.names = FALSE, quote = FALSE)'
    if name == 'Vowel':
        script = script.replace('as.numeric(as.character(x))', 'as.numeric(x)')
    output = subprocess.run(['Rscript', '-e', script], capture_output=True, text=True, check=True).stdout
    rows = list(csv.reader(io.StringIO(output)))[1:]
    y = np.array([row[-1] for row in rows])
    return np.array([row[:-1] for row in rows], float), y.astype(float) if name == 'BostonHousing' else y


def zolt(*words):
    result = subprocess.run(['zolt', *words], capture_output=True, text=True)
    if result.returncode != 0:
        sys.exit(f'zolt {" ".join(words)}: {result.stderr}')
    return result.stdout


def load(folder, name, x, y):
    path = os.path.join(folder, name + '.csv')
    with open(path, 'w', newline='') as file:
        writer = csv.writer(file)
        writer.writerow([f'x{i}' for i in range(x.shape[1])] + ['target'])
        writer.writerows([*map(repr, row), target] for row, target in zip(x.tolist(), y.tolist()))
    zolt('load', path, name, '--replace')


def ours(command, known, new):
    with tempfile.TemporaryDirectory() as folder:
        load(folder, 'known', *known)
        load(folder, 'new', *new)
    zolt(command, 'known', 'target', '--model', 'model', '--replace')
    rows = list(csv.reader(io.StringIO(zolt('predict', 'new', 'model', '--keep', 'target', '--csv'))))
    found = np.array([row[rows[0].index('target_predicted')] for row in rows[1:]])
    return found if new[1].dtype.kind == 'U' else found.astype(float)


def theirs(command, known, new):
    isClass = new[1].dtype.kind == 'U'
    model = {
        'tree': tree.DecisionTreeClassifier if isClass else tree.DecisionTreeRegressor,
        'forest': ensemble.RandomForestClassifier if isClass else ensemble.RandomForestRegressor,
        'network': neural_network.MLPClassifier if isClass else neural_network.MLPRegressor,
    }[command](random_state=1)
    if command == 'network':  # which asks for scaled inputs
        model = pipeline.make_pipeline(preprocessing.StandardScaler(), model)
    return model.fit(*known).predict(new[0])


def compare(x, y, command):
    """The errors of both models: a share of wrong classes, or the root of a mean square."""
    folds = KFold(5 if len(y) > large else 10, shuffle=True, random_state=1)
    errors = np.zeros(2)
    for known, new in folds.split(x):
        for i, predict in enumerate([ours, theirs]):
            found = predict(command, (x[known], y[known]), (x[new], y[new]))
            errors[i] += (found != y[new]).sum() if y.dtype.kind == 'U' else ((found - y[new]) ** 2).sum()
    return errors / len(y) if y.dtype.kind == 'U' else np.sqrt(errors / len(y)) / y.std()


if __name__ == '__main__':
    warnings.simplefilter('ignore')  # of networks that could learn longer
    commands = ['tree', 'forest', 'network']
    print(about)
    print('| Data | Rows | Inputs |', *(f'{command} | scikit-learn |' for command in commands))
    print('|---|' + 2 * '--:|' + len(commands) * '--:|--:|')
    for name in sys.argv[1:] or sorted([*of_r, *of_sklearn], key=str.lower):
        x, y = read(name)
        pairs = [compare(x, y, command) for command in commands]
        cells = [f'{100 * error:.1f}' if y.dtype.kind == 'U' else f'{error:.3f}' for pair in pairs for error in pair]
        print(f'| {name} |', ' | '.join([str(len(y)), str(x.shape[1]), *cells]), '|', flush=True)
