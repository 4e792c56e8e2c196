import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { which } from '../../../core/process'
import type { CheckDefinition } from '../definition'
import { withSnippets } from '../findings/source'
import { testContext, testProduct } from '../for-tests'
import { build } from './docker/check'
import { lint } from './lint'
import { typecheck } from './typecheck'
import { unitTests } from './unit-tests'

/** What the real programs have printed. */
const PYTEST = `============================= test session starts ==============================
collected 2 items

tests/test_pay.py F.                                                     [100%]

=================================== FAILURES ===================================
    def test_pay():
>       assert pay(1) == 1
E       AssertionError: assert 'x' == 1

tests/test_pay.py:4: AssertionError
=========================== short test summary info ============================
FAILED tests/test_pay.py::test_pay - AssertionError: assert 'x' == 1
========================= 1 failed, 1 passed in 1.20s ==========================`
const LACKS_FLASK = `E   ModuleNotFoundError: No module named 'flask'
ERROR tests/test_pay.py
=============================== 1 error in 0.12s ===============================`
const GO_TEST = `--- FAIL: TestPay (0.00s)
    --- FAIL: TestPay/sub (0.00s)
        pay_test.go:6: got 2
FAIL
FAIL\texample.com/shop/pay\t0.026s
# example.com/shop/util [example.com/shop/util.test]
util/a.go:3:23: cannot use "x" (untyped string constant) as int value in return statement
FAIL\texample.com/shop/util [build failed]
FAIL`
const MYPY = `shop.py:2: error: Incompatible return value type (got "str", expected "int")  [return-value]
shop.py:3: note: Use "-> None" if function does not return a value
Found 1 error in 1 file (checked 3 source files)`
const GO_VET = `# example.com/shop
./main.go:5:15: fmt.Printf format %d has arg "x" of wrong type string`

const PYTHON = {
  'pyproject.toml': '[tool.mypy]\nstrict = true\n[tool.ruff]\n',
  'shop.py': '',
  'tests/test_pay.py': '',
}
const GO = { 'go.mod': 'module example.com/shop\n', 'main.go': '', 'pay/pay_test.go': '', 'util/a.go': '' }
const below = (dir: string, files: Record<string, string>) =>
  Object.fromEntries(Object.entries(files).map(([path, text]) => [`${dir}/${path}`, text]))

/** The program stands in the product's own environment, or on this computer. */
async function checked(check: CheckDefinition, files: object, tools: Record<string, [string, number]>) {
  const root = testProduct({ ...files })
  for (const [path, [output, code]] of Object.entries(tools)) {
    const file = join(root, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, `#!/bin/sh\ncat <<'END'\n${output}\nEND\nexit ${code}\n`, { mode: 0o755 })
  }
  const shellEnv = { PATH: `${join(root, '.tools')}:/usr/bin:/bin`, HOME: root }
  const { status, looked, summary, findings } = await check.run(
    (await testContext(root, { shellEnv })).context,
  )
  return {
    status,
    looked,
    summary,
    found: findings.map(each => [each.rule, each.file, each.line, each.title]),
  }
}

type Case = [string, CheckDefinition, object, Record<string, [string, number]>, object]

test.each<Case>([
  [
    'pytest',
    unitTests,
    PYTHON,
    { '.venv/bin/pytest': [PYTEST, 1] },
    { status: 'failed', looked: true, found: [['test.failed', 'tests/test_pay.py', 4, 'test_pay failed']] },
  ],
  [
    'pytest in a package beside one of Node.js',
    unitTests,
    { 'web/package.json': '{ "scripts": { "test": "n=1; echo $n passing" } }', ...below('api', PYTHON) },
    { 'api/.venv/bin/pytest': ['== 3 passed in 0.1s ==', 0] },
    {
      status: 'passed',
      looked: true,
      found: [],
      summary: expect.stringMatching(/web: .* · api: pytest passed/),
    },
  ],
  [
    'pytest where the script that calls it isn’t the one that runs',
    unitTests,
    {
      ...PYTHON,
      'package.json': '{ "scripts": { "test": "npm run test:unit && pytest", "test:unit": "vitest run" } }',
    },
    { '.venv/bin/pytest': [PYTEST, 1] },
    { found: expect.arrayContaining([['test.failed', 'tests/test_pay.py', 4, 'test_pay failed']]) },
  ],
  [
    'pytest in a package that the script which calls it doesn’t go to',
    unitTests,
    {
      'package.json': '{ "scripts": { "test": "cd api && pytest" } }',
      ...below('api', PYTHON),
      ...below('worker', PYTHON),
    },
    { '.tools/pytest': ['== 3 passed in 0.1s ==', 0], 'worker/.venv/bin/pytest': [PYTEST, 1] },
    { found: [['test.failed', 'worker/tests/test_pay.py', 4, 'test_pay failed']] },
  ],
  ...[
    'cd backend && pytest',
    'pytest backend',
    'sh -c "cd backend && pytest"',
    'for each in "cd e2e && true" "cd backend && pytest"; do sh -c "$each"; done',
    'pytest --rootdir=backend',
    'pytest backend/tests/test_shop.py::test_shop',
    'pytest backend/tests/test_*',
    'pytest -m "not slow" "backend"',
  ].map((test): [string, CheckDefinition, object, Record<string, [string, number]>, object] => [
    `pytest in a package beside the folder that a script has it look at: ${test}`,
    unitTests,
    {
      'package.json': JSON.stringify({ scripts: { test } }),
      'backend/tests/test_shop.py': '',
      ...below('worker', PYTHON),
    },
    { '.tools/pytest': ['== 3 passed in 0.1s ==', 0], 'worker/.venv/bin/pytest': [PYTEST, 1] },
    { found: [['test.failed', 'worker/tests/test_pay.py', 4, 'test_pay failed']] },
  ]),
  [
    'pytest once where a script calls it above a package',
    unitTests,
    {
      'package.json': '{ "scripts": { "test": "cd api && pytest" } }',
      ...below('api', PYTHON),
      ...below('api/pay', PYTHON),
    },
    { '.tools/pytest': ['== 3 passed in 0.1s ==', 0], 'api/pay/.venv/bin/pytest': [PYTEST, 1] },
    { status: 'passed', found: [] },
  ],
  [
    'pytest in a package that its settings leave out where a script calls it for all',
    unitTests,
    {
      'package.json': '{ "scripts": { "test": "pytest" } }',
      ...below('api', PYTHON),
      ...below('worker', PYTHON),
    },
    {
      '.tools/pytest': ['api/tests/test_pay.py ... [100%]\n== 3 passed in 0.1s ==', 0],
      'worker/.venv/bin/pytest': [PYTEST, 1],
    },
    { status: 'failed', found: [['test.failed', 'worker/tests/test_pay.py', 4, 'test_pay failed']] },
  ],
  [
    'pytest once where a script calls it for all packages',
    unitTests,
    {
      'package.json': '{ "scripts": { "test": "npm run lint --prefix web; pytest" } }',
      'web/package.json': '{ "scripts": { "lint": "true" } }',
      ...below('api', PYTHON),
    },
    { '.tools/pytest': ['== 3 passed in 0.1s ==', 0], 'api/.venv/bin/pytest': [PYTEST, 1] },
    { status: 'passed', found: [] },
  ],
  ...[
    'pytest --cov backend',
    'pytest --ignore e2e',
    'PYTHONPATH=backend pytest',
    'pytest --alluredir=reports',
    'pytest --alluredir reports',
    'python -m pytest',
    'for each in "cd e2e && true" "pytest"; do sh -c "$each"; done',
    'for each in "pytest" "cd e2e && true"; do sh -c "$each"; done',
  ].map((test): [string, CheckDefinition, object, Record<string, [string, number]>, object] => [
    `pytest once where a folder in the script isn’t what it looks at: ${test}`,
    unitTests,
    {
      'package.json': JSON.stringify({ scripts: { test } }),
      ...{ 'backend/shop.py': '', 'e2e/shop.py': '', 'python/shop.py': '', 'reports/a.json': '' },
      ...below('worker', PYTHON),
    },
    {
      '.tools/pytest': ['== 3 passed in 0.1s ==', 0],
      '.tools/python': ['== 3 passed in 0.1s ==', 0],
      'worker/.venv/bin/pytest': [PYTEST, 1],
    },
    { status: 'passed', found: [] },
  ]),
  [
    'pytest without the product’s packages',
    unitTests,
    PYTHON,
    { '.tools/pytest': [LACKS_FLASK, 2] },
    {
      status: 'failed',
      looked: false,
      found: [['plovin.setup.pytest', null, null, expect.stringMatching(/: flask$/)]],
    },
  ],
  [
    'nothing that could test Python',
    unitTests,
    PYTHON,
    {},
    {
      looked: false,
      found: [['plovin.setup.pytest', null, null, expect.stringContaining('isn’t installed')]],
    },
  ],
  [
    'no tests',
    unitTests,
    { 'requirements.txt': '' },
    {},
    { found: [['plovin.missing.tests.python', null, null, 'No unit tests']] },
  ],
  [
    'pytest that skips all tests',
    unitTests,
    PYTHON,
    { '.venv/bin/pytest': ['===== 2 skipped, 1 warning in 0.12s =====', 0] },
    { status: 'needs_review', found: [['plovin.missing.tests.python', null, null, 'No unit test ran']] },
  ],
  ...[
    '3 tests collected in 0.01s',
    '===== 2 xfailed in 0.12s =====',
    // A test has ended the whole run.
    'tests/test_pay.py ',
  ].map(
    (said): Case => [
      `pytest that passes nothing: ${said}`,
      unitTests,
      PYTHON,
      { '.venv/bin/pytest': [said, 0] },
      { status: 'needs_review', found: [['plovin.missing.tests.python', null, null, 'No unit test ran']] },
    ],
  ),
  [
    'pytest that ends well with a failure',
    unitTests,
    PYTHON,
    { '.venv/bin/pytest': [PYTEST, 0] },
    { status: 'failed', found: [['test.failed', 'tests/test_pay.py', 4, 'test_pay failed']] },
  ],
  [
    'go test without a test',
    unitTests,
    GO,
    { '.tools/go': ['ok  \texample.com/shop/pay\t0.002s [no tests to run]', 0] },
    { status: 'needs_review', found: [['plovin.missing.tests.go', null, null, 'No unit test ran']] },
  ],
  [
    'go vet in a module below another one, beside Python',
    lint,
    { ...GO, 'requirements.txt': '', 'tools/go.mod': 'module example.com/tools\n' },
    { '.tools/go': ['', 0] },
    { status: 'passed', summary: 'go vet found no problems · tools: go vet found no problems' },
  ],
  [
    'go test',
    unitTests,
    GO,
    { '.tools/go': [GO_TEST, 1] },
    {
      summary: '2 tests failed',
      found: [
        ['test.failed', 'pay/pay_test.go', 6, 'TestPay failed'],
        ['test.suite', 'util/a.go', 3, expect.stringMatching(/^cannot use "x"/)],
      ],
    },
  ],
  [
    'mypy',
    typecheck,
    PYTHON,
    { '.tools/mypy': [MYPY, 1] },
    {
      status: 'failed',
      found: [['return-value', 'shop.py', 2, expect.stringMatching(/^Incompatible return/)]],
    },
  ],
  [
    'ruff',
    lint,
    PYTHON,
    { '.tools/ruff': ['shop.py:1:8: F401 [*] `os` imported but unused\nFound 1 error.', 1] },
    { status: 'failed', found: [['F401', 'shop.py', 1, expect.stringContaining('imported but unused')]] },
  ],
  [
    'go vet',
    lint,
    GO,
    { '.tools/go': [GO_VET, 1] },
    { found: [['script.go-vet', 'main.go', 5, expect.stringMatching(/^fmt\.Printf/)]] },
  ],
  [
    'go vet without a network',
    lint,
    GO,
    {
      '.tools/go': [
        'main.go:2:8: example.com/b@v1.0.0: Get "https://proxy/b.zip": dial tcp: connect: connection refused',
        1,
      ],
    },
    { looked: false, found: [['plovin.setup.go', null, null, 'Go’s modules can’t be fetched']] },
  ],
  [
    'go build',
    build,
    GO,
    { '.tools/go': ['', 0] },
    { summary: 'go build passed; no Dockerfile', status: 'needs_review' },
  ],
])(
  'products in other languages are checked by their own tools: %s',
  async (_, check, files, tools, outcome) => {
    expect(await checked(check, files, tools)).toMatchObject(outcome)
  },
)

/** Where this computer has it. */
const OWN_PYTEST = await which('pytest', process.env)

test.runIf(OWN_PYTEST)(
  'the real pytest runs all tests whatever the settings say, and names them',
  async () => {
    const testOf = (sign: string) => `import pytest
@pytest.mark.parametrize("way", ["by card", "a - b"])
def test_pay(way): assert way ${sign} 1
def test_ship(): pass
`
    const root = testProduct({
      'pyproject.toml': '[tool.pytest.ini_options]\naddopts = "--ff -x -q"\n',
      'tests/test_pay.py': testOf('=='),
    })
    const check = async (open: Awaited<ReturnType<typeof withSnippets>>) =>
      unitTests.run((await testContext(root, { open })).context)
    const { findings } = await check([])
    expect(findings.map(({ title }) => title)).toEqual(['test_pay[by card] failed', 'test_pay[a - b] failed'])
    writeFileSync(join(root, 'tests/test_pay.py'), testOf('!='))
    expect(await check(await withSnippets(root, findings))).toMatchObject({ status: 'passed', findings: [] })
  },
)
