-- Counts the rows that clauses select with another database: `sqlite3 < clause_counts.sql` prints the numbers that
-- columns_test.cpp expects, in its order. NULL stands for missing values, which the server's clauses treat as
-- smaller than any number.
CREATE TABLE stored AS
  WITH RECURSIVE numbers(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM numbers WHERE i < 9999)
  SELECT i,
         CASE WHEN i % 11 = 3 THEN NULL ELSE (i * 37) % 1000 - 200.0 END AS a,
         CASE WHEN i % 13 = 5 THEN NULL ELSE (i * 91) % 250 - 50.0 END AS b,
         CASE i / 7 % 4 WHEN 0 THEN NULL WHEN 1 THEN 'new' WHEN 2 THEN 'old' ELSE 'used' END AS kind
  FROM numbers;
CREATE TABLE with_ratio AS SELECT *, a / NULLIF(b, 0) AS ratio FROM stored;
CREATE TABLE t AS SELECT *, CASE WHEN ratio > 2 THEN 'high' ELSE upper(kind) END AS label FROM with_ratio;

SELECT count(*) FROM t WHERE a > 100 AND (b < 50 OR b IS NULL);
SELECT count(*) FROM t WHERE a < 0 OR a IS NULL;
SELECT count(*) FROM t WHERE b IS NULL;
SELECT count(*) FROM t WHERE kind = 'new' AND i % 2 = 1;
SELECT count(*) FROM t WHERE kind IS NULL OR kind > 'old';
SELECT count(*) FROM t WHERE ratio > 2;
SELECT count(*) FROM t WHERE ratio IS NULL;
SELECT count(*) FROM t WHERE ratio < 0.5 AND ratio IS NOT NULL;
SELECT count(*) FROM t WHERE label IN ('high', 'NEW') AND a IS NOT 17;
SELECT count(*) FROM t WHERE label IS NULL AND a >= 0;
SELECT count(*) FROM t WHERE substr(label, 2, 1) = 'L';
SELECT count(*) FROM t WHERE 2 * ratio + b > 150;
SELECT count(*) FROM t WHERE label || '!' = 'high!' AND 2 * ratio + b < 0;
SELECT count(ratio), printf('%.10f', sum(ratio)) FROM t WHERE label = 'high';
