/*
 * Sets up small products on disk and runs whole checks on them, to see which status, summary and
 * findings come out for Python and Go. In the table of cases the programs are shell scripts: each
 * prints a fixed text, ends with a given exit code, and may write a report as a test runner's
 * plugin would. Only these scripts and a few basic commands are on the search path, so a case
 * decides which tools exist. The last test uses the real pytest where this computer has one. It
 * changes one product step by step, so the order of its steps matters.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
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
const LACKS_FLASK = `E   ModuleNotFoundError: No module named 'flask'
ERROR tests/test_pay.py
=============================== 1 error in 0.12s ===============================`
const GO_TEST = `{"Action":"run","Package":"example.com/shop/pay","Test":"TestPay"}
{"Action":"run","Package":"example.com/shop/pay","Test":"TestPay/sub"}
{"Action":"output","Package":"example.com/shop/pay","Test":"TestPay/sub","Output":"    pay_test.go:6: got 2\\n"}
{"Action":"output","Package":"example.com/shop/pay","Test":"TestPay","Output":"--- FAIL: TestPay (0.00s)\\n"}
{"Action":"fail","Package":"example.com/shop/pay","Test":"TestPay/sub","Elapsed":0}
{"Action":"fail","Package":"example.com/shop/pay","Test":"TestPay","Elapsed":0}
FAIL\texample.com/shop/util [build failed]
# example.com/shop/util [example.com/shop/util.test]
util/a.go:3:23: cannot use "x" (untyped string constant) as int value in return statement`
/**
 * The exit code that goes with this is 0, but a skipped test proves nothing, so the check must ask
 * for a review instead of passing.
 */
const GO_SKIP = `{"Action":"run","Package":"example.com/shop/pay","Test":"TestPay"}
{"Action":"skip","Package":"example.com/shop/pay","Test":"TestPay","Elapsed":0}`
/**
 * Only the first line may become a finding, with the name in brackets as its rule. The note and
 * the closing count must not add any.
 */
const MYPY = `shop.py:2: error: Incompatible return value type (got "str", expected "int")  [return-value]
shop.py:3: note: Use "-> None" if function does not return a value
Found 1 error in 1 file (checked 3 source files)`
/**
 * The finding is expected in "main.go", so the leading "./" has to go, and the line with the
 * package's name must yield nothing.
 */
const GO_VET = `# example.com/shop
./main.go:5:15: fmt.Printf format %d has arg "x" of wrong type string`

/**
 * One product serves pytest, ruff and mypy. Empty files are enough, since the programs are scripts
 * that never read them.
 */
const PYTHON = {
  'pyproject.toml': '[tool.mypy]\nstrict = true\n[tool.ruff]\n',
  'shop.py': '',
  'tests/test_pay.py': '',
}
/**
 * The module's name is the start of the package names in the events above. Cutting it off turns
 * "example.com/shop/pay" into the folder "pay".
 */
const GO = { 'go.mod': 'module example.com/shop\n', 'main.go': '', 'pay/pay_test.go': '', 'util/a.go': '' }
/**
 * Moves a product into a folder: with "api", "shop.py" becomes "api/shop.py".
 */
const below = (dir: string, files: Record<string, string>) =>
  Object.fromEntries(Object.entries(files).map(([path, text]) => [`${dir}/${path}`, text]))

/** What it prints, its exit code, and the report that pytest's plugin writes. */
type Tool = [output: string, code: number, report?: object]

/** The program stands in the product's own environment, or on this computer, which has nothing else that checks anything. */
async function checked(check: CheckDefinition, files: object, tools: Record<string, Tool>) {
  // The product, its tools and its home folder share one root, so that no case sees anything of
  // another.
  const root = testProduct({ ...files })
  // A program in .tools counts as installed on this computer, because this folder is the whole
  // search path. One in .venv/bin is found only by looking into the product's environment.
  const own = join(root, '.tools')
  mkdirSync(own)
  // They are looked up on the real search path, which the checks don't get to see. The scripts
  // themselves need sh and cat.
  for (const name of ['cat', 'dirname', 'env', 'git', 'node', 'npm', 'sh']) {
    symlinkSync((await which(name, process.env))!, join(own, name))
  }
  for (const [path, [output, code, report]] of Object.entries(tools)) {
    const file = join(root, path)
    mkdirSync(dirname(file), { recursive: true })
    // The shell's process number names the report, so a second run doesn't overwrite the first
    // one. The quotes around END keep the shell from expanding anything in the JSON.
    const writes = report ? `cat >"$PLOVIN_REPORTS/$$.json" <<'END'\n${JSON.stringify(report)}\nEND\n` : ''
    // Without the mode the file wouldn't count as executable, and the search for tools would pass
    // over it.
    writeFileSync(file, `#!/bin/sh\n${writes}cat <<'END'\n${output}\nEND\nexit ${code}\n`, { mode: 0o755 })
  }
  const shellEnv = { PATH: own, HOME: root }
  const { status, hasLooked, summary, findings } = await check.run(
    (await testContext(root, { shellEnv })).context,
  )
  // Four values of a finding are enough to tell it apart: rule, file, line and title. The cases
  // list them in this order.
  return {
    status,
    hasLooked,
    summary,
    found: findings.map(each => [each.rule, each.file, each.line, each.title]),
  }
}

/** One test in one file. */
function pytestRan(status: string, name = 'tests/test_pay.py'): Tool {
  // The message and the line are there whatever the status is, so a passed test also shows that
  // they alone don't make a finding.
  const test = { fullName: 'test_pay', status, location: { line: 4 }, failureMessages: ['assert 2 == 1'] }
  const testResults = [{ name, status, assertionResults: [test] }]
  const report = { tool: 'pytest', version: '8.0.0', testResults, errors: [], isDone: true }
  return ['', status === 'failed' ? 1 : 0, report]
}
/**
 * The run has ended before its end was reported. It goes with exit code 0 below, which must not
 * count as a pass.
 */
const UNDONE = { tool: 'pytest', version: '8.0.0', testResults: [], errors: [], isDone: false }
const PAY_FAILED = ['test.failed', 'tests/test_pay.py', 4, 'test_pay failed']

/**
 * Title, check, files of the product, programs by path, and the part of the outcome that matters.
 */
type Case = [string, CheckDefinition, object, Record<string, Tool>, object]

// Some programs are there to show that they don't run. In the third case the root's script has
// reported api/tests/test_pay.py, so the failing pytest in api is left alone, and only worker's
// failure is found. Beside Django's manage.py, the pytest with exit code 1 isn't used either. The
// module in "tools" gets a look of its own, hence two parts in the summary of go vet.
test.each<Case>([
  [
    'pytest',
    unitTests,
    PYTHON,
    { '.venv/bin/pytest': pytestRan('failed') },
    { status: 'failed', hasLooked: true, found: [PAY_FAILED] },
  ],
  [
    'pytest in a package beside one of Node.js',
    unitTests,
    { 'web/package.json': '{ "scripts": { "test": "n=1; echo $n passing" } }', ...below('api', PYTHON) },
    { 'api/.venv/bin/pytest': pytestRan('passed') },
    {
      status: 'passed',
      hasLooked: true,
      found: [],
      summary: expect.stringMatching(/web: .* · api: 1 test passed/),
    },
  ],
  [
    'pytest once in the package where a script has run it, and once in the other',
    unitTests,
    {
      'package.json': '{ "scripts": { "test": "sh -c \'cd api && pytest\'" } }',
      ...below('api', PYTHON),
      ...below('worker', PYTHON),
    },
    {
      '.tools/pytest': pytestRan('passed', 'api/tests/test_pay.py'),
      'api/.venv/bin/pytest': pytestRan('failed'),
      'worker/.venv/bin/pytest': pytestRan('failed'),
    },
    { found: [['test.failed', 'worker/tests/test_pay.py', 4, 'test_pay failed']] },
  ],
  [
    'Django’s own tests',
    unitTests,
    { 'requirements.txt': 'django', 'manage.py': '', 'shop/tests.py': '' },
    { '.venv/bin/python': pytestRan('failed', 'shop/tests.py'), '.tools/pytest': ['', 1] },
    { status: 'failed', found: [['test.failed', 'shop/tests.py', 4, 'test_pay failed']] },
  ],
  [
    'Django without tests',
    unitTests,
    { 'requirements.txt': 'django', 'manage.py': '', 'shop/tests.py': '' },
    { '.venv/bin/python': pytestRan('pending', 'shop/tests.py') },
    { found: [['plovin.missing.tests.python', null, null, 'No unit test ran']] },
  ],
  [
    'pytest without the product’s packages',
    unitTests,
    PYTHON,
    { '.tools/pytest': [LACKS_FLASK, 2] },
    {
      status: 'failed',
      hasLooked: false,
      found: [['plovin.setup.pytest', null, null, expect.stringMatching(/: flask$/)]],
    },
  ],
  [
    'nothing that could test Python',
    unitTests,
    PYTHON,
    {},
    {
      hasLooked: false,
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
    { '.venv/bin/pytest': pytestRan('pending') },
    { status: 'needs_review', found: [['plovin.missing.tests.python', null, null, 'No unit test ran']] },
  ],
  [
    'pytest that a test has ended',
    unitTests,
    PYTHON,
    { '.venv/bin/pytest': ['tests/test_pay.py ', 0, UNDONE] },
    { status: 'failed', hasLooked: false, found: [['pytest', null, null, 'pytest couldn’t run']] },
  ],
  [
    'go test without a test',
    unitTests,
    GO,
    { '.tools/go': [GO_SKIP, 0] },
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
      summary: '1 of 1 test failed',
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
    { hasLooked: false, found: [['plovin.setup.go', null, null, 'Go’s modules can’t be fetched']] },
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
    // Keys that a case leaves out aren't compared. Arrays have to agree in length, so "found" also
    // rules out further findings.
    expect(await checked(check, files, tools)).toMatchObject(outcome)
  },
)

/** Where this computer has it. */
const OWN_PYTEST = await which('pytest', process.env)

// Where pytest isn't installed, this is skipped rather than failed.
test.runIf(OWN_PYTEST)(
  'the real pytest runs all tests whatever the settings say, and names them',
  async () => {
    // A text never equals 1: with "==" both variants of test_pay fail, and with "!=" both pass.
    // test_ship passes either way. The second variant has " - " in its name, which must survive in
    // the title.
    const testOf = (sign: string) => `import pytest
@pytest.mark.parametrize("way", ["by card", "a - b"])
def test_pay(way): assert way ${sign} 1
def test_ship(): pass
`
    // By itself, "-x" would end the run at the first failure, and "--ff" needs a cache. Two
    // failures are expected all the same.
    const root = testProduct({
      'pyproject.toml': '[tool.pytest.ini_options]\naddopts = "--ff -x -q"\n',
      'tests/test_pay.py': testOf('=='),
    })
    const check = async (open: Awaited<ReturnType<typeof withSnippets>>) =>
      unitTests.run((await testContext(root, { openFindings: open })).context)
    const { findings } = await check([])
    expect(findings.map(({ title }) => title)).toEqual(['test_pay[by card] failed', 'test_pay[a - b] failed'])
    // Now the tests pass, while the findings of the first run are handed over as open ones. None
    // of them may come back.
    writeFileSync(join(root, 'tests/test_pay.py'), testOf('!='))
    expect(await check(await withSnippets(root, findings))).toMatchObject({ status: 'passed', findings: [] })
    // What a test starts itself is no test of the product's, and may have a search path of its own.
    writeFileSync(join(root, 'fails.py'), 'import pay\ndef test_pay(): assert not pay')
    // With lib on the search path, "import pay" works in fails.py and its assertion fails, which
    // gives exit code 1. If the import failed, pytest would end with another code.
    mkdirSync(join(root, 'lib'))
    writeFileSync(join(root, 'lib/pay.py'), '')
    // The inner pytest runs once with a search path that replaces the inherited one, and once with
    // one that extends it. Its failures must not show up in the outer report, so a single passed
    // test remains.
    const starts = `import os, subprocess, sys
def test_runs():
    for path in ['lib', os.environ['PYTHONPATH'] + os.pathsep + 'lib']:
        env = {**os.environ, 'PYTHONPATH': path}
        assert subprocess.run([sys.executable, '-m', 'pytest', 'fails.py'], env=env).returncode == 1
`
    writeFileSync(join(root, 'tests/test_pay.py'), starts)
    expect(await check([])).toMatchObject({ status: 'passed', summary: '1 test passed in 1 file' })
    // pytest.exit ends the whole run with code 0 inside test_a, so neither test has a result. Both
    // must be told as unfinished.
    const ends =
      'import pytest\ndef test_a(): pytest.exit("Enough", returncode=0)\ndef test_b(): assert False'
    writeFileSync(join(root, 'tests/test_pay.py'), ends)
    expect(await check([])).toMatchObject({ status: 'failed', summary: '2 tests didn’t finish' })
    writeFileSync(join(root, 'tests/test_pay.py'), starts)
    // The first pytest passes, the second is given a path that doesn't exist, and "|| true" hides
    // its exit code. The check still has to fail.
    const scripts = { test: 'pytest tests && pytest gone || true' }
    writeFileSync(join(root, 'package.json'), JSON.stringify({ scripts }))
    expect(await check([])).toMatchObject({ status: 'failed', summary: 'pytest couldn’t run' })
  },
)
