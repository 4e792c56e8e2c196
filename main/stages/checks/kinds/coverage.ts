// Recognises a test command that has failed for nothing but code that its tests don't cover.

import type { RepoFacts } from '../repository/records'
import type { TestRun } from './reported'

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

const TEST_RUNNER = /(?:^|[\s/])(?:vitest|jest|react-scripts|mocha|pytest|ng)\b|\s--test\b/
/** They run another command, and look at what it has covered afterwards. */
const COVERAGE_TOOL = /(?:^|[\s/])(?:c8|nyc)\b/

interface EndedCommand {
  output: string
  /** The test runners that it has started. All of their tests have passed. */
  runs: readonly TestRun[]
  /** The script of the product that it was. Missing: only a test runner. */
  script?: string
}

/** Whether a command's output speaks of a missed threshold, and of no other error. */
export function namesOnlyThreshold(output: string): boolean {
  const lines = output.split('\n')
  const firstMissed = lines.findIndex(line => MISSED.test(line))
  const hasOtherError = lines.some((line, index) => {
    const pattern = index < firstMissed ? ERROR_AHEAD : ERROR_BEHIND
    return pattern.test(line) && !MISSED.test(line) && !AFTERWORD.test(line)
  })
  return firstMissed >= 0 && !hasOtherError
}

/** Whether a missed threshold is the only reason why the command has failed, and nothing behind it was left out. */
export function missesOnlyCoverage(
  { node }: Pick<RepoFacts, 'node'>,
  { output, runs, script }: EndedCommand,
): boolean {
  const failedRuns = runs.filter(({ code }) => code !== 0)
  if (!namesOnlyThreshold(output) || failedRuns.length > 1) return false
  if (!script) return true

  const commands = commandsOf(node?.scripts ?? {}, script)
  const lastCommand = commands.at(-1) ?? ''
  const isLast = commands.findIndex(command => TEST_RUNNER.test(command)) === commands.length - 1
  // Below a coverage tool, the test runner itself has nothing to complain about.
  return isLast && COVERAGE_TOOL.test(lastCommand) === !failedRuns.length
}

/** The commands of a script in their order, with those of the scripts that it calls: ["tsc", "vitest run --coverage"] */
function commandsOf(
  scripts: Record<string, string>,
  name: string,
  callers: readonly string[] = [],
): string[] {
  const texts = [scripts[name], scripts[`post${name}`]].filter(text => text !== undefined)
  const commands = texts.flatMap(text => text.split(/&&|[|;&\n]+/)).map(command => command.trim())
  return commands.flatMap(command => {
    const called = /^(?:npm|pnpm|yarn|bun)(?: run)? ([\w:.-]+)$/.exec(command)?.[1] ?? ''
    return scripts[called] && !callers.includes(called)
      ? commandsOf(scripts, called, [...callers, name])
      : command
  })
}
