#!/usr/bin/python3
"""Compares the models of the command line with those of scikit-learn on public data, all with default options.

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
from sklearn import cluster, datasets, ensemble, neural_network, pipeline, preprocessing, tree
from sklearn.model_selection import KFold

# Data sets of R's mlbench with numeric inputs, and their targets
of_r = {
    'BostonHousing': 'medv', 'Ionosphere': 'Class', 'LetterRecognition': 'lettr', 'PimaIndiansDiabetes': 'diabetes',
    'Satellite': 'classes', 'Sonar': 'Class', 'Vehicle': 'Class', 'Vowel': 'Class',
}
of_sklearn = ['breast_cancer', 'diabetes', 'digits', 'wine']
small, large = 250, 5000  # rows
limit = 1.05  # ratio of errors above which ours are marked
about = """# Prediction errors of models with default options

Misclassification rate in percent, or root mean squared error in standard deviations of the target (BostonHousing and
diabetes). `cluster` shows the root mean squared distance to the nearest center, with as many clusters as classes (three
for numeric targets) and scaled inputs. Errors are estimated by 10-fold cross-validation with ten repetitions, or 40
below 250 rows, and by 5-fold cross-validation above 5000 rows. `compare.py` creates this table. Networks of
scikit-learn get scaled inputs, as it recommends. Our errors are **bold** if they are more than 5 % larger than those of
scikit-learn.
"""


def read(name):
    """Returns inputs and target; classes are texts."""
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


def distances(x, labels, new):
    """Returns the distances of new rows to the nearest cluster center."""
    centers = np.array([x[labels == label].mean(axis=0) for label in np.unique(labels)])
    return np.sqrt(((new[:, None] - centers) ** 2).sum(axis=2).min(axis=1))


def column(name, *words):
    rows = list(csv.reader(io.StringIO(zolt(*words, '--csv'))))
    return np.array([row[rows[0].index(name)] for row in rows[1:]])


def ours(command, known, new, seed, clusters):
    with tempfile.TemporaryDirectory() as folder:
        load(folder, 'known', *known)
        load(folder, 'new', *new)
    seeds = [] if command == 'tree' else ['--seed', str(seed)]
    if command == 'cluster':
        inputs = [f'x{i}' for i in range(known[0].shape[1])]
        zolt(command, 'known', *inputs, '--clusters', str(clusters), *seeds, '--into', 'model', '--replace')
        return distances(known[0], column('_ClusterID_', 'rows', 'model', '-n', str(len(known[1]))), new[0])
    zolt(command, 'known', 'target', *seeds, '--model', 'model', '--replace')
    found = column('target_predicted', 'predict', 'new', 'model', '--keep', 'target')
    return found if new[1].dtype.kind == 'U' else found.astype(float)


def theirs(command, known, new, seed, clusters):
    if command == 'cluster':
        model = cluster.KMeans(clusters, n_init=10, random_state=seed)
        return distances(known[0], model.fit_predict(known[0]), new[0])
    isClass = new[1].dtype.kind == 'U'
    model = {
        'tree': tree.DecisionTreeClassifier if isClass else tree.DecisionTreeRegressor,
        'forest': ensemble.RandomForestClassifier if isClass else ensemble.RandomForestRegressor,
        'network': neural_network.MLPClassifier if isClass else neural_network.MLPRegressor,
    }[command](random_state=seed)
    if command == 'network':  # needs scaled inputs
        model = pipeline.make_pipeline(preprocessing.StandardScaler(), model)
    return model.fit(*known).predict(new[0])


def compare(x, y, command):
    """Returns the errors of both models: misclassification rate or root mean squared error."""
    isRate = y.dtype.kind == 'U' and command != 'cluster'
    clusters = len(np.unique(y)) if y.dtype.kind == 'U' else 3
    if command == 'cluster':
        x = preprocessing.StandardScaler().fit_transform(x)
    errors = np.zeros(2)
    repeats = 1 if len(y) > large else 40 if len(y) < small else 10
    seed = 0  # of models, different for each
    for repeat in range(1, repeats + 1):
        for known, new in KFold(5 if len(y) > large else 10, shuffle=True, random_state=repeat).split(x):
            seed += 1
            for i, predict in enumerate([ours, theirs]):
                found = predict(command, (x[known], y[known]), (x[new], y[new]), seed, clusters)
                wrong = found if command == 'cluster' else found != y[new] if isRate else found - y[new]
                errors[i] += (wrong.astype(float) ** 2).sum()
    errors /= repeats * len(y)
    return 100 * errors if isRate else np.sqrt(errors) / (1 if command == 'cluster' else y.std())


def cells(pair, digits):
    shown = [f'{error:.{digits}f}' for error in pair]
    return [f'**{shown[0]}**' if pair[0] > limit * pair[1] else shown[0], shown[1]]


if __name__ == '__main__':
    warnings.simplefilter('ignore')  # about networks that haven't converged
    commands = ['tree', 'forest', 'network', 'cluster']
    print(about)
    print('| Data | Rows | Inputs |', *(f'{command} | scikit-learn |' for command in commands))
    print('|---|' + 2 * '--:|' + len(commands) * '--:|--:|')
    for name in sys.argv[1:] or sorted([*of_r, *of_sklearn], key=str.lower):
        x, y = read(name)
        line = [name, str(len(y)), str(x.shape[1])]
        for command in commands:
            line += cells(compare(x, y, command), 1 if y.dtype.kind == 'U' and command != 'cluster' else 3)
        print('|', ' | '.join(line), '|', flush=True)
