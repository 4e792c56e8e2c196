// Runs one of the scripts in the product's package.json as a check. Its exit code tells whether the check has passed, and its output what
// is wrong.

import { stat } from 'node:fs/promises'
import { basename, isAbsolute, join, normalize, sep } from 'node:path'
import { plural } from '../../../../common/amounts'
import { OS } from '../../../core/platform'
import { type ChildRunResult, firstLine, redact, which } from '../../../core/process'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding, setupFinding } from '../findings/finding'
import { rootRemoverFor } from '../findings/source'
import { minutesText, tail } from '../findings/words'
import { configOf, singleFinding } from '../outcome'
import type { CheckConfig, CheckOutcome, CheckStat } from '../records'
import { commandLine, scriptCommand } from '../repository/commands'
import { figuresIn } from './figures'

/** How a script's outcome is worded. */
export interface ScriptCheck {
  /** "npm run lint" */
  tool: string
  /** The summary when it passes. */
  passed: string
  /** The summary, and the title of its finding, when it fails. */
  failed: string
  hint: string
  /** The summary, and the finding's title, when it ends well but prints warnings. Missing: warnings don't matter. */
  warned?: string
  /** Whether the output names problems with their file and line, as "src/pay.ts:12:3: Unexpected var". */
  problems?: boolean
}

const EXCERPT_LINES = 14

export async function scriptOutcome(
  context: CheckContext,
  script: string,
  check: ScriptCheck,
): Promise<CheckOutcome> {
  return judgeScript(context, script, check, await runScript(context, script, check.tool))
}

export async function judgeScript(
  context: CheckContext,
  script: string,
  check: ScriptCheck,
  { result, output, config }: ScriptRun,
): Promise<CheckOutcome> {
  const { tool, hint } = check
  const common = { tool, output: { stats: scriptStats(output, result.code) }, config }
  const hasWarnings = result.code === 0 && check.warned !== undefined && WARNINGS.test(output)
  if (result.code === 0 && !hasWarnings) {
    return { ...common, hasLooked: true, status: 'passed', summary: check.passed, findings: [] }
  }

  const status = hasWarnings ? 'needs_review' : 'failed'
  const rule = `script.${script}`
  const problems =
    check.problems && endedByItself(result) ? await problemLines(output, context.repo.root) : []
  if (problems.length) {
    const files = new Set(problems.map(({ file }) => file)).size
    return {
      ...common,
      hasLooked: true,
      status,
      findings: problems.map(problem =>
        finding({
          severity: hasWarnings ? 'low' : 'medium',
          title: firstLine(problem.message),
          file: problem.file,
          line: problem.line,
          rule: problem.rule ?? rule,
          fixHint: problem.rule ? `${tool}: ${problem.rule}.` : hint,
        }),
      ),
      noun: `${tool} problems`,
      summary: `${plural(problems.length, 'problem')} in ${plural(files, 'file')}`,
    }
  }

  const missing = missingProgram(result)
  if (missing) return { ...common, ...singleFinding(missing, 'failed') }
  const title = hasWarnings && check.warned ? check.warned : check.failed
  const wholeOutput = failedRun(title, rule, output, hint)
  return {
    ...common,
    // A failed script may have found something, or have broken off before it could look. Nobody can tell which.
    hasLooked: hasWarnings,
    status,
    summary: result.timedOut ? `${tool} didn’t finish in ${minutesText(context.timeoutMs)}` : title,
    findings: [hasWarnings ? { ...wholeOutput, severity: 'low' } : wholeOutput],
  }
}

/** The last lines of Oxlint, Biome and ESLint, when there are warnings. */
const WARNINGS = /^Found [1-9]\d* warnings?\b|✖ [1-9]\d* problems?\b/m

/** The finding that this computer lacks the program which runs the scripts, as pnpm. Null: it has started. */
export function missingProgram({ spawnError }: Pick<ChildRunResult, 'spawnError'>): Found | null {
  const name = basename(/^spawn (.+) ENOENT$/.exec(spawnError ?? '')?.[1] ?? '')
  const hint = 'Install it, then run the check again.'
  return name ? setupFinding(name, `${name} isn’t installed on ${OS.thisDevice}`, hint) : null
}

/** The finding for a program that has failed without naming single problems: it shows the end of the output. */
export function failedRun(title: string, rule: string, output: string, fixHint: string): Found {
  const text = output.replace(NPM_AFTERWORD, '') || output
  return finding({
    severity: 'high',
    title,
    rule,
    fixHint,
    snippet: tail(redact(text), EXCERPT_LINES),
  })
}

/** When a script has failed, npm adds some ten lines that don't say why. */
const NPM_AFTERWORD =
  /^npm (?:error|ERR!) (?:Lifecycle script|code \d|path|workspace|location|command)\b.*$\n?/gm

export interface ScriptRun {
  result: ChildRunResult
  output: string
  config: CheckConfig
}

/** Runs a script by the project's own package manager. `tool` is its name for people. */
export async function runScript(
  context: CheckContext,
  script: string,
  tool: string,
  env = context.env,
): Promise<ScriptRun> {
  const { repo, timeoutMs, exec } = context
  const [manager, args] = scriptCommand(repo, script)
  const result = await exec((await which(manager, env)) ?? manager, args, { timeoutMs, env })
  const config = configOf(context, tool, {
    command: commandLine(manager, args),
    files: ['package.json'],
    settings: [{ label: 'Script', value: repo.node?.scripts[script] ?? '' }],
  })
  return { result, output: outputOf(result), config }
}

export const outputOf = ({ stdout, stderr, spawnError }: ChildRunResult): string =>
  [stdout, stderr, spawnError].filter(Boolean).join('\n')

/** Higher exit codes are the shell's: the program was missing, couldn't be started, or was killed. */
const LAST_OWN_CODE = 125

/** Whether the program has come to its end. The output of one that was killed may be incomplete. */
export const endedByItself = ({
  code,
  timedOut,
  aborted,
}: Pick<ChildRunResult, 'code' | 'timedOut' | 'aborted'>) =>
  !timedOut && !aborted && code !== null && code <= LAST_OWN_CODE

export function scriptStats(output: string, code: number | null): CheckStat[] {
  const figures = figuresIn(output)
  const problems = /✖ (\d+) problems?/.exec(output)?.[1]
  const lineCount = output.split('\n').filter(line => line.trim()).length
  return [
    ...statFor('Exit code', code ?? '—', code === 0 ? 'success' : 'danger'),
    ...statFor('Tests', figures?.tests),
    ...statFor('Passed', figures?.passed, 'success'),
    ...statFor('Failed', figures?.failed, figures?.failed ? 'danger' : null),
    ...statFor('Problems', problems, Number(problems) ? 'danger' : null),
    ...statFor('Output', plural(lineCount, 'line')),
  ]
}

/** Empty without a value. */
const statFor = (
  label: string,
  value: string | number | null | undefined,
  tone: CheckStat['tone'] = null,
): CheckStat[] => (value === undefined || value === null ? [] : [{ label, value: String(value), tone }])

// ── Problems that the output lists ───────────────────────────────────────────────────────────────────────────────

interface Problem {
  file: string
  line: number
  message: string
  rule: string | null
}

/** "src/pay.ts:12:3: Unexpected var (no-var)" */
const PROBLEM = /^([^\s:][^\s:]*\.[A-Za-z]\w*):(\d+)(?::\d+)?:?\s+(\S.*)$/
/** Oxlint needs two lines for a problem: "× eslint(no-var): Unexpected var" and "╭─[src/pay.ts:12:3]" */
const OXLINT_PROBLEM = /^[ \t]*[×⚠] (?:[\w-]+\(([\w@/.-]+)\): )?(.+)\n[ \t]*╭─\[(\S+:\d+:\d+)\]$/gm

/** Only lines that name a file of the checkout count. */
async function problemLines(output: string, root: string): Promise<Problem[]> {
  // Some linters print full paths. A folder's name may have blanks, which `PROBLEM` doesn't take.
  const withoutRoot = await rootRemoverFor(root)
  const text = withoutRoot(output).replace(OXLINT_PROBLEM, (_, rule, message, place) => {
    const ruleAtEnd = rule ? ` (${rule})` : ''
    return `${place}: ${message}${ruleAtEnd}`
  })
  const listedProblems = text.split('\n').flatMap(textLine => {
    const [, path, line, message] = PROBLEM.exec(textLine.trim()) ?? []
    return path ? [{ path, line: Number(line), message: message! }] : []
  })
  const paths = [...new Set(listedProblems.map(({ path }) => path))]
  const files = new Map(
    await Promise.all(paths.map(async path => [path, await fileInCheckout(root, path)] as const)),
  )
  return listedProblems.flatMap(({ path, line, message }) => {
    const file = files.get(path)
    return file ? [{ file, line, ...splitRule(message) }] : []
  })
}

/** "Unexpected var (no-var)" */
const RULE_AT_END = /^(.*)\(([\w@/.-]+)\)$/
/** Ruff and others name their rules by codes: "F401" */
const CODE = /^[A-Z]+\d+$/
/** "F401 unused import" */
const CODE_AT_START = /^([A-Z]+\d+)\s+(.+)$/
const LEVEL = /^(?:error|warning)\b\s*[:-]?\s*/i

/** Takes the rule out of a problem's text, where it has one. */
function splitRule(text: string): Pick<Problem, 'message' | 'rule'> {
  const { message, rule } = ruleAndMessage(text)
  return { rule, message: message.replace(LEVEL, '') || message }
}

function ruleAndMessage(text: string): Pick<Problem, 'message' | 'rule'> {
  const [, start = '', inBrackets] = RULE_AT_END.exec(text) ?? []
  const beforeBrackets = start.trimEnd()
  if (beforeBrackets && inBrackets) {
    // "F401 (unused-import)" has the code first, and its meaning in brackets.
    return CODE.test(beforeBrackets)
      ? { rule: beforeBrackets, message: inBrackets }
      : { rule: inBrackets, message: beforeBrackets }
  }
  const [, code, afterCode] = CODE_AT_START.exec(text) ?? []
  if (code) return { rule: code, message: afterCode! }
  return { rule: null, message: text }
}

/** The file's path with slashes. Null: the checkout has no such file. */
async function fileInCheckout(root: string, path: string): Promise<string | null> {
  const file = normalize(path)
  if (isAbsolute(file) || file.startsWith('..')) return null
  const isFile = await stat(join(root, file)).then(
    stats => stats.isFile(),
    () => false,
  )
  return isFile ? file.split(sep).join('/') : null
}
