// Loaded into every Node.js process that a check starts. In the main process of a test runner it starts that runner once more, with a
// reporter of ours beside the product's own, waits, and ends as the tests have. Linters and compilers leave a note of how they ended.
// In every other process it does nothing. Plain JavaScript for any Node.js that a product may need.

const { PLOVIN_REPORTS: folder, PLOVIN_COVERS: isCovering } = process.env
const args = process.argv.slice(2)
const exec = process.execArgv.filter(arg => !arg.endsWith('/bin/../load.cjs'))
const main = mainFile()
/** The folder of its package, and the name. */
const [home = '', name = ''] = /^.*\/node_modules\/((?:@[^/]+\/)?[^/]+)(?=\/)/.exec(main) ?? []

/** They only say something, and run no test. */
const SAYS = /^(?:--version|--help|--listTests|--showConfig|--init|-h|-v|-V)$/

/** Whose main file it is, and what it is started with so that it runs all tests, ends, and tells of them. */
const RUNNERS = [
  {
    tool: 'vitest',
    main: /\/vitest\/vitest\.mjs$/,
    leaves: /^(?:list|bench|init)$/,
    command: () => [ours('vitest.mjs'), home, ...args],
  },
  {
    tool: 'jest',
    main: /\/(?:jest|jest-cli)\/bin\/jest\.js$|\/react-scripts\/scripts\/test\.js$/,
    // Behind a "--" of the product's own, ours would be names of files.
    command: () => [
      process.argv[1],
      `--testResultsProcessor=${ours('jest.cjs')}`,
      // A server that a test has left open would keep it from ending.
      '--watchAll=false',
      '--bail=0',
      '--ci',
      '--forceExit',
      '--passWithNoTests',
      // Jest takes one processor only.
      ...without(
        without(args, /^--testResultsProcessor$/, /^/),
        /^(?:-b|--(?:watch|watchAll|bail|no-watch|no-watchAll|ci|forceExit|passWithNoTests|testResultsProcessor)(?:=.*)?)$/,
      ),
    ],
  },
  {
    tool: 'mocha',
    main: /\/mocha\/bin\/(?:_?mocha|mocha\.js)$/,
    command: () => [
      process.argv[1],
      '--no-watch',
      '--no-bail',
      '--exit',
      `--require=${ours('mocha.cjs')}`,
      ...without(args, /^(?:-w|-b|--watch|--bail)$/),
    ],
  },
  {
    // Karma's reporters are others: what it prints has to do.
    get tool() {
      return has('karma') ? null : 'vitest'
    },
    main: /\/@angular\/cli\/bin\/ng(?:\.js)?$/,
    runs: /^(?:test|t)$/,
    command: () => [
      process.argv[1],
      ...without(args, /^--(?:watch|no-watch)(?:=.*)?$/),
      '--watch=false',
      ...(has('karma') || args.some(arg => arg.startsWith('--reporters')) ? [] : ['--reporters=default']),
      ...(has('karma') ? [] : [`--reporters=${ours('vitest-reporter.mjs')}`]),
    ],
  },
  {
    tool: null,
    main: /\/karma\/bin\/karma$/,
    runs: /^start$/,
    command: () => [process.argv[1], ...without(args, /^--(?:no-)?single-run(?:=.*)?$/), '--single-run'],
  },
]

/** They look at code, and not at how it runs. */
const CHECKERS = [
  'typescript',
  '@typescript/native-preview',
  'vue-tsc',
  'svelte-check',
  '@glint/core',
  'eslint',
  '@biomejs/biome',
  'oxlint',
  'stylelint',
  'prettier',
  'standard',
  'xo',
  'tslint',
]
/** These do so as well, with this as their first word. */
const CHECKS = { next: 'lint', '@angular/cli': 'lint', astro: 'check' }
/** They go on until they are stopped, some only when they are told. */
const WATCHERS = {
  nodemon: /^/,
  ava: /^(?:--watch|-w)$/,
  typescript: /^(?:--watch|-w)$/,
  tsx: /^watch$/,
  cypress: /^open$/,
}
/** Tests may need a server, which another script of the product starts, and starts again when a file changes. */
const isServer = /^(?:dev|start|serve)/.test(process.env.npm_lifecycle_event)
const COVERAGE = /\/(?:c8\/bin\/c8|nyc\/bin\/nyc)\.js$/

if (folder && !isCovering && require('node:worker_threads').isMainThread) begin()
// What c8 and nyc start are processes like any other.
delete process.env.PLOVIN_COVERS

function begin() {
  const [first = ''] = args
  const runner = RUNNERS.find(each => each.main.test(main) && (!each.runs || each.runs.test(first)))
  if (args.some(arg => SAYS.test(arg))) return
  if (runner && !runner.leaves?.test(first)) return again(runner.tool, [...exec, ...runner.command()])
  if (exec.includes('--test')) return again('node', nodeTest())
  if (COVERAGE.test(main) && !/^(?:check-coverage|report|instrument|merge)$/.test(first)) return cover()
  if (!isServer && args.some(arg => WATCHERS[name]?.test(arg))) {
    console.error(`${name} watches files, and would go on until it is stopped.`)
    note({ watches: name })
    process.exit(1)
  }
  if (CHECKERS.includes(name) || (first && CHECKS[name] === first)) {
    process.on('exit', code => note({ checker: name, args, code }))
  }
  if (process.env.PLOVIN_LEAVES && /^(?:@playwright\/test|playwright)$/.test(name) && first === 'test') {
    console.log('Left to the check of the UI tests.')
    process.exit(0)
  }
}

/** Nothing below the runner is started in this way: tests may start runners of their own. */
function again(tool, command) {
  if (!tool) process.exit(start(command, asWithoutUs()).status ?? 1)
  const file = note({ tool, version: versionOf(tool), testResults: [], errors: [], isDone: false })
  const { status } = start(command, { ...asWithoutUs(), PLOVIN_REPORT: file })
  const { readFileSync, writeFileSync } = require('node:fs')
  const run = JSON.parse(readFileSync(file, 'utf8'))
  const tests = run.testResults.flatMap(each => each.assertionResults)
  const isGood =
    run.isDone &&
    !run.errors.length &&
    run.testResults.every(each => each.status !== 'failed') &&
    tests.some(each => each.status === 'passed')
  // A coverage threshold keeps nothing behind it from running. Whatever else it minds, as a teardown that fails, does.
  run.isBelow = isGood && !!run.measures && status !== 0 && status !== null
  writeFileSync(file, JSON.stringify(run))
  process.exit(run.isBelow ? 0 : (status ?? 1))
}

function nodeTest() {
  const own = without(exec, /^--watch/)
  const all = [...own, ...(process.env.NODE_OPTIONS ?? '').split(/\s+/)]
  const names = flag => all.some(arg => arg === flag || arg.startsWith(`${flag}=`))
  return [
    ...own,
    ...(names('--test-reporter') ? [] : ['--test-reporter=spec']),
    ...(names('--test-reporter-destination') ? [] : ['--test-reporter-destination=stdout']),
    `--test-reporter=${require('node:url').pathToFileURL(ours('node.mjs'))}`,
    '--test-reporter-destination=stderr',
    ...process.argv.slice(1),
  ]
}

/** Their threshold is asked for apart, once the command behind them has ended by itself. */
function cover() {
  const takesNoValue = /^(?:-[a-z]|--(?:check-coverage|all|100|clean|per-file|skip-full)|--.*=.*)$/
  const at = args.findIndex(
    (arg, at) => !arg.startsWith('-') && (!args[at - 1]?.startsWith('-') || takesNoValue.test(args[at - 1])),
  )
  const own = without(args.slice(0, at), /^--(?:check-coverage|100)(?:=.*)?$/)
  const run = (...more) => start([process.argv[1], ...more], { PLOVIN_COVERS: '1' }).status ?? 1
  const code = run(...own, '--check-coverage=false', ...args.slice(at))
  const isWhole = args.slice(0, at).includes('--100')
  if (!code && run('check-coverage', ...own, ...(isWhole ? ['--100'] : []))) note({ isBelow: true })
  process.exit(code)
}

function note(content) {
  const file = `${folder}/${process.pid}-${Date.now()}.json`
  require('node:fs').writeFileSync(file, JSON.stringify({ cwd: process.cwd(), ...content }))
  return file
}

function start(command, more) {
  return require('node:child_process').spawnSync(process.execPath, command, {
    stdio: 'inherit',
    env: { ...process.env, ...more },
  })
}

/** Tests see the variables that they would see without us, and so do the programs that they start. */
function asWithoutUs() {
  const { NODE_OPTIONS = '', PATH = '', PYTHONPATH = '' } = process.env
  const { delimiter } = require('node:path')
  const withoutOurs = (paths, name) =>
    paths
      .split(delimiter)
      .filter(path => path !== ours(name))
      .join(delimiter) || undefined
  const loading = `--require="${__filename.replaceAll('\\', '/')}"`
  return {
    NODE_OPTIONS: NODE_OPTIONS.replace(loading, '').trim() || undefined,
    PATH: withoutOurs(PATH, 'bin'),
    PYTHONPATH: withoutOurs(PYTHONPATH, 'python'),
    PLOVIN_REPORTS: undefined,
    PLOVIN_LEAVES: undefined,
    PLOVIN_NODE: undefined,
  }
}

function mainFile() {
  const path = process.argv[1] ?? ''
  try {
    return require('node:fs').realpathSync(path).replaceAll('\\', '/')
  } catch {
    return path.replaceAll('\\', '/')
  }
}

/** Some runners stand in the package of a framework, which has another version. */
function versionOf(tool) {
  if (tool === 'node') return process.versions.node
  const facts = `${home}/package.json`
  return name.startsWith(tool) && require('node:fs').existsSync(facts) ? require(facts).version : null
}

function ours(name) {
  return require('node:path').join(__dirname, name)
}

function has(name) {
  try {
    return !!require.resolve(`${name}/package.json`, { paths: [process.cwd()] })
  } catch {
    return false
  }
}

/** With the value behind a flag: of "--bail 1", the "1" would be a filter, and no test found. */
function without(list, flags, values = /^(?:\d+|true|false)$/) {
  return list.filter(
    (arg, at) => !flags.test(arg) && !(values.test(arg) && at > 0 && flags.test(list[at - 1])),
  )
}
