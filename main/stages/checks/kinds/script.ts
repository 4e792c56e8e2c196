// A check by one of the scripts in the product's package.json: its exit code counts, and its output tells what is wrong.

import { stat } from 'node:fs/promises'
import { isAbsolute, join, normalize, sep } from 'node:path'
import { plural } from '../../../../common/amounts'
import { type ChildRunResult, firstLine, redact, which } from '../../../core/process'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { rootRemoverFor } from '../findings/source'
import { minutesText, tail } from '../findings/words'
import { configOf } from '../outcome'
import type { CheckConfig, CheckOutcome, CheckStat } from '../records'
import { commandLine, scriptCommand } from '../repository/commands'
import { figuresIn } from './figures'

export interface ScriptCheck {
  /** "npm run lint" */
  tool: string
  /** The summary when it passes. */
  passed: string
  /** The summary and the finding's title when it doesn't. */
  failed: string
  hint: string
  /** The same when it ends well, and tells of warnings. */
  warned?: string
  /** The script's output names problems with their file and line. */
  listsProblems?: boolean
}

const EXCERPT_LINES = 14

export async function scriptOutcome(
  context: CheckContext,
  script: string,
  check: ScriptCheck,
): Promise<CheckOutcome> {
  return judgeScript(context, script, check, await runScript(context, script, check.tool))
}

/** By how it has ended, and by what it has printed. */
export async function judgeScript(
  context: CheckContext,
  script: string,
  { tool, passed, failed, hint, warned, listsProblems: problems }: ScriptCheck,
  { result, output, config }: ScriptRun,
): Promise<CheckOutcome> {
  const common = { tool, output: { stats: scriptStats(output, result.code) }, config }
  const warns = result.code === 0 && warned !== undefined && WARNINGS.test(output)
  if (result.code === 0 && !warns) {
    return { ...common, hasLooked: true, status: 'passed', summary: passed, findings: [] }
  }
  const status = warns ? 'needs_review' : 'failed'
  const rule = `script.${script}`
  const { root } = context.repo
  const found =
    problems && endedByItself(result)
      ? // Some linters print full paths, and a folder's name may have blanks.
        await problemLines((await rootRemoverFor(root))(output), fileBelow(root))
      : []
  if (found.length) {
    const findings = found.map(problem =>
      finding({
        severity: warns ? 'low' : 'medium',
        title: firstLine(problem.message),
        file: problem.file,
        line: problem.line,
        rule: problem.rule ?? rule,
        fixHint: problem.rule ? `${tool}: ${problem.rule}.` : hint,
      }),
    )
    const files = new Set(found.map(({ file }) => file)).size
    return {
      ...common,
      hasLooked: true,
      status,
      findings,
      noun: `${tool} problems`,
      summary: `${plural(found.length, 'problem')} in ${plural(files, 'file')}`,
    }
  }
  const title = warns ? warned : failed
  const whole = failedRun(title, rule, output, hint)
  return {
    ...common,
    // Whether a script that fails has failed at its work or before it, nobody can tell.
    hasLooked: warns,
    status,
    summary: result.timedOut ? `${tool} didn’t finish in ${minutesText(context.timeoutMs)}` : title,
    findings: [warns ? { ...whole, severity: 'low' } : whole],
  }
}

/** As Oxlint, Biome and ESLint end. */
const WARNINGS = /^Found [1-9]\d* warnings?\b|✖ [1-9]\d* problems?\b/m

/** Where the output is all that there is to tell. */
export const failedRun = (title: string, rule: string, output: string, fixHint: string): Found =>
  finding({
    severity: 'high',
    title,
    rule,
    fixHint,
    snippet: tail(redact(output.replace(AFTERWORD, '') || output), EXCERPT_LINES),
  })

/** npm goes on for ten lines about a script that has failed, and says nothing of why. */
const AFTERWORD = /^npm (?:error|ERR!) (?:Lifecycle script|code \d|path|workspace|location|command)\b.*$\n?/gm

export interface ScriptRun {
  result: ChildRunResult
  output: string
  config: CheckConfig
}

/** With the project's own package manager. */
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

/** Shells have codes of their own for a program that wasn't there, couldn't be started or was killed. */
const LAST_OWN_CODE = 125

/** What a program that was killed has printed may be half of what it had to say. */
export const endedByItself = ({
  code,
  timedOut,
  aborted,
}: Pick<ChildRunResult, 'code' | 'timedOut' | 'aborted'>) =>
  !timedOut && !aborted && code !== null && code <= LAST_OWN_CODE

export function scriptStats(output: string, code: number | null): CheckStat[] {
  const figures = figuresIn(output)
  const problems = /✖ (\d+) problems?/.exec(output)?.[1]
  const count = (label: string, value: string | number | null | undefined, tone: CheckStat['tone'] = null) =>
    value === undefined || value === null ? [] : [{ label, value: String(value), tone }]
  const lines = output.split('\n').filter(line => line.trim()).length
  return [
    ...count('Exit code', code ?? '—', code === 0 ? 'success' : 'danger'),
    ...count('Tests', figures?.tests),
    ...count('Passed', figures?.passed, 'success'),
    ...count('Failed', figures?.failed, figures?.failed ? 'danger' : null),
    ...count('Problems', problems, Number(problems) ? 'danger' : null),
    ...count('Output', plural(lines, 'line')),
  ]
}

interface Problem {
  file: string
  line: number
  message: string
  rule: string | null
}

/** "src/pay.ts:12:3: Unexpected var (no-var)" */
const PROBLEM = /^([^\s:][^\s:]*\.[A-Za-z]\w*):(\d+)(?::\d+)?:?\s+(\S.*)$/
/** Oxlint's take two lines: "× eslint(no-var): Unexpected var" and "╭─[src/pay.ts:12:3]" */
const FRAMED = /^[ \t]*[×⚠] (?:[\w-]+\(([\w@/.-]+)\): )?(.+)\n[ \t]*╭─\[(\S+:\d+:\d+)\]$/gm
const RULE_AT_END = /^(.*)\(([\w@/.-]+)\)$/
const CODE = /^[A-Z]+\d+$/
const CODE_AT_START = /^([A-Z]+\d+)\s+(.+)$/
const LEVEL = /^(?:error|warning)\b\s*[:-]?\s*/i

/** `fileIn` gives the file's path in the checkout; null: it isn't there. */
async function problemLines(
  output: string,
  fileIn: (path: string) => Promise<string | null>,
): Promise<Problem[]> {
  const inLines = output.replace(
    FRAMED,
    (_, rule, message, place) => `${place}: ${message}${rule ? ` (${rule})` : ''}`,
  )
  const found = inLines.split('\n').flatMap(text => {
    const [, path, line, message] = PROBLEM.exec(text.trim()) ?? []
    return path ? [{ path, line: Number(line), message: message! }] : []
  })
  const paths = [...new Set(found.map(({ path }) => path))]
  const files = new Map(await Promise.all(paths.map(async path => [path, await fileIn(path)] as const)))
  return found.flatMap(({ path, line, message }) => {
    const file = files.get(path)
    return file ? [{ file, line, ...ruleOf(message) }] : []
  })
}

function ruleOf(text: string): Pick<Problem, 'message' | 'rule'> {
  const [, start = '', atEnd] = RULE_AT_END.exec(text) ?? []
  const before = start.trimEnd()
  const [, code, after] = CODE_AT_START.exec(text) ?? []
  const [rule, message] =
    before && atEnd
      ? CODE.test(before)
        ? [before, atEnd]
        : [atEnd, before]
      : code
        ? [code, after!]
        : [null, text]
  return { rule, message: message.replace(LEVEL, '') || message }
}

const fileBelow = (root: string) => async (path: string) => {
  const file = normalize(path)
  if (isAbsolute(file) || file.startsWith('..')) return null
  const isFile = await stat(join(root, file)).then(
    found => found.isFile(),
    () => false,
  )
  return isFile ? file.split(sep).join('/') : null
}
