// Recognises a test command that has failed for nothing but code that its tests don't cover.

import type { RepoFacts } from '../repository/records'
import type { Reported, TestRun } from './reported'

/**
 * How test runners and coverage tools say so: "ERROR: Coverage for lines (66%) does not meet global threshold (90%)", 'Jest: "global"
 * coverage threshold for lines (90%) not met: 66%', "FAIL Required test coverage of 90% not reached. Total coverage: 66%"
 */
const MISSED =
  /\bcoverage\b.*(?:does not meet|not met|not reached|less than fail-under)|^ERROR: Uncovered .* exceed/i

/** What package managers say about any script that has failed. */
const AFTERWORD = /^(?:npm (?:error|ERR!)|\s*ELIFECYCLE|error Command failed|error: script ")/
/** Ahead of the threshold, tests that pass may speak of errors, too. A runner's own ones aren't indented. */
const ERROR_AHEAD = /^\w*Error: /
const ERROR_BEHIND = /\berror\b/i

/** What a command has ahead of the arguments that its test runner gets: "cross-env CI=1 jest", "react-scripts test" */
const RUNNER_AT_END = /(?:^|[\s/])(?:vitest|jest|mocha|pytest|ng|test|node)(?:\.[cm]?js)?$/
/** They run another command, and look at what it has covered afterwards. */
const COVERAGE_TOOL = /(?:^|[\s/])(?:c8|nyc)\b/

/** All test runners end with it where a threshold is missed. */
const THRESHOLD_CODE = 1

/** Stands for the product's “make test” among its scripts. */
export const MAKE_TEST = 'make test'

interface EndedCommand {
  output: string
  /** What it has started. All tests have passed. */
  reported: Pick<Reported, 'tests' | 'checkers' | 'failedPrograms'>
  /** The script of the product that it was, or `MAKE_TEST`. Missing: only a test runner. */
  script?: string
}

/** Whether a command's output speaks of a missed threshold, and of no other error. Nor has a program beside the tests noted one. */
export function namesOnlyThreshold({ output, reported }: Pick<EndedCommand, 'output' | 'reported'>): boolean {
  const { tests, checkers, failedPrograms } = reported
  // The product's program that starts the test runner ends with the code of that.
  const hasFailedBeside = failedPrograms.some(
    ({ program, code }) => !tests.some(run => run.code === code && run.startedBy?.includes(program)),
  )
  if (hasFailedBeside || checkers.some(({ code }) => code !== 0)) return false

  const lines = output.split('\n')
  const firstMissed = lines.findIndex(line => MISSED.test(line))
  const hasOtherError = lines.some((line, index) => {
    const pattern = index < firstMissed ? ERROR_AHEAD : ERROR_BEHIND
    return pattern.test(line) && !MISSED.test(line) && !AFTERWORD.test(line)
  })
  return firstMissed >= 0 && !hasOtherError
}

/**
 * Whether a missed threshold is the only reason why the command has failed, and nothing behind it was left out: the
 * runner that has failed is the one that the script ends with.
 */
export function missesOnlyCoverage(
  { node, makeTest }: Pick<RepoFacts, 'node' | 'makeTest'>,
  { output, reported, script }: EndedCommand,
): boolean {
  const { tests: runs } = reported
  const failedRuns = runs.filter(({ code }) => code !== 0)
  if (!namesOnlyThreshold({ output, reported }) || failedRuns.length > 1) return false
  // With another code, the runner has ended for something else as well.
  if (failedRuns.some(({ code = THRESHOLD_CODE }) => code !== THRESHOLD_CODE)) return false
  if (!script) return true

  const commands = commandsOf({ ...node?.scripts, [MAKE_TEST]: makeTest ?? '' }, script)
  const lastCommand = commands.pop() ?? ''
  // Either the test runner has missed the threshold, or it has passed and the coverage tool around it has.
  const hasFailedRunner = failedRuns.length > 0
  const isCoverageTool = COVERAGE_TOOL.test(lastCommand)
  if (hasFailedRunner === isCoverageTool) return false
  const candidates = hasFailedRunner ? failedRuns : runs
  return candidates.some(run => hasStarted(lastCommand, run) && !commands.some(each => hasStarted(each, run)))
}

/** Whether a command of a script has started the test runner, as far as its arguments tell. */
function hasStarted(command: string, { args }: TestRun): boolean {
  if (!args) return false
  const commandText = withoutQuotes(command)
  const argsText = withoutQuotes(args.join(' '))
  const beforeArgs = commandText.slice(0, commandText.length - argsText.length)
  return commandText.endsWith(argsText) && RUNNER_AT_END.test(beforeArgs.trim())
}

const withoutQuotes = (text: string): string =>
  text
    .replace(/["'\\]/g, '')
    .replace(/\s+/g, ' ')
    .trim()

/** "npm run unit", maybe with a coverage tool ahead of it, and arguments behind it */
const CALL = /^(?<before>.* )?(?:npm|pnpm|yarn|bun)(?: run)? (?<called>[\w:.-]+)(?: --(?<args> .*))?$/

/** The commands of a script in their order, with those of the scripts that it calls: ["tsc", "vitest run --coverage"] */
function commandsOf(
  scripts: Record<string, string>,
  name: string,
  callers: readonly string[] = [],
): string[] {
  const texts = [scripts[`pre${name}`], scripts[name], scripts[`post${name}`]]
  const commands = texts.flatMap(text => text?.split(/&&|[|;&\n]+/) ?? []).map(command => command.trim())
  return commands.flatMap(command => {
    const { before = '', called = '', args = '' } = CALL.exec(command)?.groups ?? {}
    const isKnown = scripts[called] !== undefined && ![...callers, name].includes(called)
    return isKnown
      ? commandsOf(scripts, called, [...callers, name]).map(each => `${before}${each}${args}`)
      : command
  })
}
