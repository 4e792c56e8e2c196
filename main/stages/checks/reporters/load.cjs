// Loaded into every Node.js process that a check starts. In the main process of a test runner, it starts that runner once more with a reporter
// of ours beside the product's own, waits, and ends with the runner's exit code, whatever that is. Linters and compilers write a note of how
// they ended, and the product's own programs if they fail. In all other processes it only notes to which script they belong. It is plain
// JavaScript, since it has to run in any version of Node.js that a product uses.

const { PLOVIN_REPORTS: folder } = process.env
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
      // Jest only takes one results processor, so the product's own is left out.
      ...without(
        without(args, /^--testResultsProcessor$/, /^/),
        /^(?:-b|--(?:watch|watchAll|bail|no-watch|no-watchAll|ci|testResultsProcessor)(?:=.*)?)$/,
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
  ava: /^(?:--watch|-w)$/,
  typescript: /^(?:--watch|-w)$/,
  cypress: /^open$/,
}
/** These start another program again whenever a file changes. That may be a server which the tests need, or the tests themselves. */
const RESTARTERS = { nodemon: /^/, tsx: /^watch\b/ }
/** Tests may need a server, which another script starts. That one may watch files. */
const isServer = /^(?:dev|start|serve)/.test(process.env.npm_lifecycle_event)

/** A program may write several notes in the same millisecond. */
let noteCount = 0

if (folder && require('node:worker_threads').isMainThread) begin()

function begin() {
  noteScript()
  const [first = ''] = args
  const runner = RUNNERS.find(each => each.main.test(main) && (!each.runs || each.runs.test(first)))
  if (args.some(arg => ONLY_PRINTS.test(arg))) return
  const runsTests = runner !== undefined && !runner.leaves?.test(first)
  const isNodeTest = nodeOptions.includes('--test')
  endRestarter(runsTests || isNodeTest)
  if (runsTests) return runWithReport(runner.tool, [...nodeOptions, ...runner.command()])
  if (isNodeTest) return runWithReport('node', nodeTestCommand())

  if (!isServer && args.some(arg => WATCHERS[name]?.test(arg))) {
    noteWatcher(name)
    process.exit(1)
  }
  if (RESTARTERS[name]?.test(args.join(' '))) process.env.PLOVIN_RESTARTER = `${process.pid} ${name}`
  if (CHECKERS.includes(name) || (first && CHECK_COMMANDS[name] === first)) {
    process.on('exit', code => note({ checker: name, args, code }))
  }
  if (/^(?:@playwright\/test|playwright)$/.test(name) && first === 'test' && !args.includes('--list')) {
    reportPlaywright()
  }
  // A program of the product itself, and no installed one
  if (!name) {
    process.env.PLOVIN_STARTED_BY = [...startedBy(), main].join('\n')
    process.on('exit', code => {
      if (code && require('node:fs').existsSync(main)) note({ program: main, code })
    })
  }
}

/** The product's own programs below which this process runs, by their full paths. */
function startedBy() {
  return (process.env.PLOVIN_STARTED_BY ?? '').split('\n').filter(Boolean)
}

function noteWatcher(watcher) {
  console.error(`${watcher} watches files, and would go on until it is stopped.`)
  note({ watches: watcher })
}

/**
 * Ends the program that would start this one again and again, if this one is a test. Any other that ends by itself is no server either, and
 * nobody will change a file.
 */
function endRestarter(isTest) {
  const [pid, restarter] = (process.env.PLOVIN_RESTARTER ?? '').split(' ')
  if (!restarter) return
  const end = () => {
    noteWatcher(restarter)
    try {
      process.kill(Number(pid))
    } catch {
      // It has ended already.
    }
  }
  if (isTest) {
    end()
    process.exit(1)
  }
  if (process.ppid === Number(pid)) process.on('exit', end)
}

/**
 * Starts a test runner with our reporter, and ends as it does. Its own processes don't load this file, since tests may start runners
 * themselves.
 */
function runWithReport(tool, command) {
  const file = tool ? beginReport(tool) : undefined
  const code = start(command, { ...asWithoutUs(), PLOVIN_REPORT: file }).status ?? 1
  if (file) addCode(file, code)
  process.exit(code)
}

/** Notes in the report how its runner has ended. */
function addCode(file, code) {
  const { readFileSync, writeFileSync } = require('node:fs')
  const report = JSON.parse(readFileSync(file, 'utf8'))
  writeFileSync(file, JSON.stringify({ ...report, code }))
}

/**
 * Playwright needn't be started anew: by this variable it takes one more reporter. The server that it starts for the product may watch files,
 * so nothing of ours is handed on to that.
 */
function reportPlaywright() {
  const file = beginReport('playwright')
  process.on('exit', code => addCode(file, code))
  const changes = {
    ...asWithoutUs(),
    PLOVIN_REPORT: file,
    PW_TEST_REPORTER: ours('playwright.cjs'),
  }
  for (const [variable, value] of Object.entries(changes)) {
    if (value === undefined) delete process.env[variable]
    else process.env[variable] = value
  }
}

/** Answers the path of a report that its runner's reporter completes. A runner that ends too early leaves it as it is. */
function beginReport(tool) {
  const allArgs = tool === 'node' ? [...nodeOptions, ...process.argv.slice(1)] : args
  return note({
    tool,
    version: versionOf(tool),
    args: allArgs,
    startedBy: startedBy(),
    testResults: [],
    errors: [],
    isDone: false,
  })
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

/** Notes which script of which package this process belongs to: that one needn't run again by itself. */
function noteScript() {
  const { npm_lifecycle_event: script, npm_package_name: packageName = '' } = process.env
  if (!script) return
  const line = JSON.stringify({ cwd: process.cwd(), packageName, script })
  try {
    require('node:fs').appendFileSync(`${folder}/scripts.txt`, `${line}\n`)
  } catch {
    // A program may not be allowed to write there. Without the note, the script runs once more.
  }
}

/** Writes a file into the folder of the reports, and answers its path. The names are in the order in which the programs ran. */
function note(content) {
  const file = `${folder}/${Date.now()}-${process.pid}-${noteCount++}.json`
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
  const loading = `--require="${folder.replaceAll('\\', '/')}/load.cjs"`
  return {
    NODE_OPTIONS: NODE_OPTIONS.replace(loading, '').trim() || undefined,
    PATH: withoutOurs(PATH, 'bin'),
    PYTHONPATH: withoutOurs(PYTHONPATH, 'python'),
    PLOVIN_REPORTS: undefined,
    PLOVIN_NODE: undefined,
    PLOVIN_STARTED_BY: undefined,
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
