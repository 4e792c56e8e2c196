// Loaded into every Node.js process that a check starts. In the main process of a test runner, it starts that runner once more with a reporter
// of ours beside the product's own, waits, and ends with the runner's exit code. Linters and compilers write a note of how they ended. In all
// other processes it does nothing. It is plain JavaScript, since it has to run in any version of Node.js that a product uses.

const { PLOVIN_REPORTS: folder, PLOVIN_COVERS: isCovering } = process.env
const args = process.argv.slice(2)
/** Options of Node.js itself, without the one by which `bin/node` loads this file. */
const nodeOptions = process.execArgv.filter(arg => !arg.endsWith('/bin/../load.cjs'))
const main = mainFile()
/** The folder and the name of the npm package that the process was started from. */
const [home = '', name = ''] = /^.*\/node_modules\/((?:@[^/]+\/)?[^/]+)(?=\/)/.exec(main) ?? []

/** With these, a test runner only prints something, and runs no test. */
const ONLY_PRINTS = /^(?:--version|--help|--listTests|--showConfig|--init|-h|-v|-V)$/

/**
 * The test runners. `main` fits the runner's main file, and `runs` the first argument by which it runs tests: without `runs`, any does, but for
 * `leaves`. `command` has it run all tests, report them, and end. `tool` names it in the report; null: it can't report.
 */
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
    // Our options come first: behind a "--" among the product's own, they would be taken for names of files.
    command: () => [
      process.argv[1],
      `--testResultsProcessor=${ours('jest.cjs')}`,
      '--watchAll=false',
      '--bail=0',
      '--ci',
      // A server that a test has left open would keep Jest from ending.
      '--forceExit',
      '--passWithNoTests',
      // Jest only takes one results processor, so the product's own is left out.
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
    // With Karma, which none of our reporters fits, only the output can be read.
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

/** Packages of linters and compilers. */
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
/** These packages lint or check the code when this is their first argument. */
const CHECK_COMMANDS = { next: 'lint', '@angular/cli': 'lint', astro: 'check' }
/** Programs that watch files and never end, if one of their arguments fits. */
const WATCHERS = {
  nodemon: /^/,
  ava: /^(?:--watch|-w)$/,
  typescript: /^(?:--watch|-w)$/,
  tsx: /^watch$/,
  cypress: /^open$/,
}
/** Tests may need a server, which another script starts. That one may watch files. */
const isServer = /^(?:dev|start|serve)/.test(process.env.npm_lifecycle_event)
/** Programs that measure the coverage of a command. */
const COVERAGE = /\/(?:c8\/bin\/c8|nyc\/bin\/nyc)\.js$/

if (folder && !isCovering && require('node:worker_threads').isMainThread) begin()
// The programs that c8 and nyc start aren't covered by it: there, this file works as usual.
delete process.env.PLOVIN_COVERS

function begin() {
  const [first = ''] = args
  const runner = RUNNERS.find(each => each.main.test(main) && (!each.runs || each.runs.test(first)))
  if (args.some(arg => ONLY_PRINTS.test(arg))) return
  if (runner && !runner.leaves?.test(first)) {
    return runWithReport(runner.tool, [...nodeOptions, ...runner.command()])
  }
  if (nodeOptions.includes('--test')) return runWithReport('node', nodeTestCommand())
  if (COVERAGE.test(main) && !/^(?:check-coverage|report|instrument|merge)$/.test(first)) {
    return measureCoverage()
  }

  if (!isServer && args.some(arg => WATCHERS[name]?.test(arg))) {
    console.error(`${name} watches files, and would go on until it is stopped.`)
    note({ watches: name })
    process.exit(1)
  }
  if (CHECKERS.includes(name) || (first && CHECK_COMMANDS[name] === first)) {
    process.on('exit', code => note({ checker: name, args, code }))
  }
  if (process.env.PLOVIN_LEAVES && /^(?:@playwright\/test|playwright)$/.test(name) && first === 'test') {
    console.log('Left to the check of the UI tests.')
    process.exit(0)
  }
}

/**
 * Starts a test runner with our reporter, and ends as it does. Its own processes don't load this file, since tests may start runners
 * themselves.
 */
function runWithReport(tool, command) {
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
  // When all tests have passed and only a coverage threshold is missed, the script may go on with what comes next. Any other failure, as of a
  // teardown, ends it.
  run.isBelow = isGood && !!run.measures && status !== 0 && status !== null
  writeFileSync(file, JSON.stringify(run))
  process.exit(run.isBelow ? 0 : (status ?? 1))
}

/** The command for the test runner of Node.js itself. With a reporter of ours, it needs to be told of its usual one, too. */
function nodeTestCommand() {
  const options = without(nodeOptions, /^--watch/)
  const allOptions = [...options, ...(process.env.NODE_OPTIONS ?? '').split(/\s+/)]
  const has = flag => allOptions.some(option => option === flag || option.startsWith(`${flag}=`))
  return [
    ...options,
    ...(has('--test-reporter') ? [] : ['--test-reporter=spec']),
    ...(has('--test-reporter-destination') ? [] : ['--test-reporter-destination=stdout']),
    `--test-reporter=${require('node:url').pathToFileURL(ours('node.mjs'))}`,
    '--test-reporter-destination=stderr',
    ...process.argv.slice(1),
  ]
}

/**
 * Runs c8 or nyc without a threshold, and asks for that afterwards by itself. So it is known whether the tests have failed, or only the
 * threshold.
 */
function measureCoverage() {
  const isWithoutValue = /^(?:-[a-z]|--(?:check-coverage|all|100|clean|per-file|skip-full)|--.*=.*)$/
  // The measured command begins with the first argument that is neither an option nor an option's value.
  const commandStart = args.findIndex((arg, index) => {
    const previous = args[index - 1]
    return !arg.startsWith('-') && (!previous?.startsWith('-') || isWithoutValue.test(previous))
  })
  const ownArgs = args.slice(0, commandStart)
  const options = without(ownArgs, /^--(?:check-coverage|100)(?:=.*)?$/)
  const run = (...runArgs) => start([process.argv[1], ...runArgs], { PLOVIN_COVERS: '1' }).status ?? 1
  const code = run(...options, '--check-coverage=false', ...args.slice(commandStart))
  const needsAll = ownArgs.includes('--100')
  if (!code && run('check-coverage', ...options, ...(needsAll ? ['--100'] : []))) note({ isBelow: true })
  process.exit(code)
}

/** Writes a file into the folder of the reports, and answers its path. */
function note(content) {
  const file = `${folder}/${process.pid}-${Date.now()}.json`
  require('node:fs').writeFileSync(file, JSON.stringify({ cwd: process.cwd(), ...content }))
  return file
}

/** Starts Node.js with these arguments, and waits until it ends. `changes` are for the environment: undefined removes a variable. */
function start(command, changes) {
  return require('node:child_process').spawnSync(process.execPath, command, {
    stdio: 'inherit',
    env: { ...process.env, ...changes },
  })
}

/** Changes that leave the environment as the tests would have it without our reporters. */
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

/** Null where the runner belongs to a framework's package, whose version says nothing of it. */
function versionOf(tool) {
  if (tool === 'node') return process.versions.node
  const packageFile = `${home}/package.json`
  const hasFile = name.startsWith(tool) && require('node:fs').existsSync(packageFile)
  return hasFile ? require(packageFile).version : null
}

/** The path of a file in this folder. */
function ours(name) {
  return require('node:path').join(__dirname, name)
}

/** Whether the product has installed a package. */
function has(name) {
  try {
    return !!require.resolve(`${name}/package.json`, { paths: [process.cwd()] })
  } catch {
    return false
  }
}

/**
 * Leaves out flags and the values behind them. If only "--bail" were taken out of "--bail 1", the "1" would be a filter that no test fits.
 */
function without(list, flags, values = /^(?:\d+|true|false)$/) {
  return list.filter((arg, index) => {
    const isValue = index > 0 && flags.test(list[index - 1]) && values.test(arg)
    return !flags.test(arg) && !isValue
  })
}
