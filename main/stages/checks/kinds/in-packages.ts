// A repository may have several packages, each with tools of its own. A check runs at the root, and then in each package that it
// hasn't covered from there: what nothing has looked at isn't green.

import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { plural } from '../../common/text'
import type { CheckContext } from '../definition'
import { REPORTS_DIR } from '../outcome'
import type { CheckOutcome, CheckStat, Verdict } from '../records'
import { repoEnv } from '../repository/commands'
import { isBelow } from '../repository/install'
import type { RepoFacts } from '../repository/records'
import { lacksPackages } from './lacks-packages'
import type { Language, Look } from './languages'
import { withLostTests } from './lost-tests'

export interface Parts {
  /** The tools that the check needs are set up there. */
  has(part: RepoFacts): boolean | Promise<boolean>
  look(context: CheckContext): Promise<Look>
  /** Of a package that nothing has covered and that lacks the tools. Null: it needs none. */
  without?(context: CheckContext): Promise<CheckOutcome | null>
  /** Where no place has the tools. */
  none(context: CheckContext): CheckOutcome | Promise<CheckOutcome>
  /** It does without what a package manager installs. */
  needsNoPackages?: true
  /** What checks the product's code in other languages, wherever it stands. */
  languages?: readonly Language[]
  /** The script that may have called these already. */
  script?: string
  /** Those that have nothing to run, where others have: "Without tests" */
  lacking: string
}

export async function inPackages(context: CheckContext, parts: Parts): Promise<CheckOutcome> {
  const { repo, signal, log } = context
  const looks: (Look & { dir: string })[] = []
  for (const part of [repo, ...repo.packages]) {
    if (signal.aborted) break
    const { dir, lacks } = part
    if (looks.some(({ covers }) => covers(part))) continue
    const own = await within(context, part)
    if (lacks && !parts.needsNoPackages) {
      const covers = (other: RepoFacts) => other.lacks === lacks
      looks.push({ dir, covers, outcome: lacksPackages(own, lacks) })
    } else if (await parts.has(part)) {
      if (dir) log(`In ${dir}:`)
      looks.push({ dir, ...(await parts.look(own)) })
    } else {
      const outcome = await parts.without?.(own)
      if (outcome) looks.push({ dir, outcome, covers: () => false })
    }
  }
  const done = [...looks]
  for (const language of parts.languages ?? [])
    looks.push(...(await inLanguage(context, language, { done, script: parts.script ?? '' })))
  const full = looks.filter(({ isEmpty }) => !isEmpty)
  const shown = full.length ? full : looks.slice(0, 1)
  const lacking = looks.filter(look => !shown.includes(look) && look.dir).map(({ dir }) => dir)
  const [first, ...others] = shown
  if (!first) return parts.none(context)
  const outcome = withLostTests(context, allOf([first, ...others]), looks)
  return lacking.length
    ? withStat(outcome, { label: parts.lacking, value: lacking.join(', '), tone: null })
    : outcome
}

interface Called {
  /** The looks before it. */
  done: readonly (Look & { dir: string })[]
  script: string
}

/** Whether a script that has run has called it: a check may have had a tool of the package run in the script's place. */
const hasCalled = (name: string, part: RepoFacts, { done, script }: Called, root: string): boolean =>
  done.some(({ dir, outcome, covers, printed = '' }) => {
    const ran = outcome.config.settings.find(({ label }) => label === 'Script')?.value
    if (ran === undefined) return false
    // Python's tools find all below. Modules of Go end where another one begins.
    const finds = () =>
      !name.startsWith('go ') &&
      placesOf(name, ran, root).some(
        place => isBelow(part.dir, { dir: place }) && !isLeftOut(part.dir, place, printed),
      )
    if (ran.includes(name) && (dir === part.dir || (!dir && (runsIn(part, ran, '') || finds())))) return true
    return covers(part) && part.node?.scripts[script]?.includes(name)
  })

/** "api/test_pay.py ..F. [ 50%]" */
const TEST_FILE = /^(\S+\.py)(?:::| )/gm

/** The settings may have it look at fewer places than it was started for. It names the files as it goes on, unless it is to be quiet. */
function isLeftOut(dir: string, place: string, printed: string): boolean {
  const files = Array.from(printed.matchAll(TEST_FILE), ([, file]) => file!)
  const folders = [dir, posix.relative(place, dir)]
  return (
    dir !== place &&
    files.length > 0 &&
    !files.some(file => folders.some(each => file.startsWith(`${each}/`)))
  )
}

/** Where the root's script has a tool look: in "api" for "cd api && pytest" and for "pytest api", everywhere ("") for "pytest". */
function placesOf(name: string, script: string, root: string): string[] {
  const places: string[] = []
  let folder = ''
  // Several commands in quotes each begin at the root, as in brackets: concurrently "cd web && vitest" "pytest"
  // What is one word, and not the tool, may as well be a folder: pytest -m "not slow" "api"
  const apart = script.replace(new RegExp(`(['"])\\s+\\1(?=[^'"]*(?:\\s|${name}))`, 'g'), ')')
  for (const [, command = '', end = ''] of apart.matchAll(/([^&|;()]+)([&|;()]*)/g)) {
    const foldersIn = (text: string) =>
      text
        .split(/[\s'"=]+/)
        .filter(Boolean)
        // "api/test_pay.py::test_pay", "api/tests/*"
        .map(word => posix.join(folder, word.replace(/::.*|\/[^/]*\*.*/, '')).replace(/^\.?\/?$|\/$/, ''))
        .filter(path => path.endsWith('.py') || isFolder(join(root, path)))
    // Also in quotes, for another shell: sh -c "cd api && pytest"
    const [, goal] = /(?:^|['"])\s*cd\s+(.+)/.exec(command) ?? []
    if (goal) folder = foldersIn(goal)[0] ?? folder
    else if (command.includes(name)) {
      const named = foldersIn(command.replace(NO_PLACE, ' '))
      places.push(...(named.length ? named : [folder]))
    }
    // What stands in brackets goes nowhere for what follows.
    if (end.includes(')')) folder = ''
  }
  return places
}

/** What names a folder, and not to look there: "--cov shop", "--alluredir=reports", "PYTHONPATH=src", "python -m" */
const NO_PLACE =
  /\b[A-Z]\w*=\S*|\s--(?:(?:cov|ignore|exclude|extend-exclude|deselect|alluredir)\s+|(?!rootdir|directory|project)[\w-]+=)\S+|\bpython[\d.]*\s+-m\b/g

/** Any word of a script may come here, however long. */
const isFolder = (path: string) => existsSync(`${path}/.`)

/** Once in each package that this language has, but for those that it has covered from above. */
export async function inLanguage(
  context: CheckContext,
  { name, has, look }: Language,
  called: Called = { done: [], script: '' },
): Promise<(Look & { dir: string })[]> {
  const { repo, signal, log } = context
  const looks: (Look & { dir: string })[] = []
  for (const part of [repo, ...repo.packages]) {
    if (signal.aborted || looks.some(({ covers }) => covers(part))) continue
    if (hasCalled(name, part, called, repo.root)) continue
    const own = await within(context, part)
    if (!(await has(own))) continue
    if (part.dir) log(`In ${part.dir}:`)
    looks.push({ dir: part.dir, ...(await look(own)) })
  }
  return looks
}

type Placed = Pick<Look, 'outcome'> & { dir: string }

export function allOf(looks: readonly Placed[]): CheckOutcome {
  const [first, ...others] = looks.map(placed)
  return others.length ? together([first!, ...others]) : first!
}

const withStat = (outcome: CheckOutcome, stat: CheckStat): CheckOutcome => ({
  ...outcome,
  output: { ...outcome.output, stats: [...outcome.output.stats, stat] },
})

/** As if the package were all that there is. */
async function within(context: CheckContext, part: RepoFacts): Promise<CheckContext> {
  if (!part.dir) return context
  const env = repoEnv(part, context.shellEnv)
  const reports = join(context.reports, folderOf(part))
  await mkdir(reports, { recursive: true })
  return {
    ...context,
    ...{ repo: part, env, reports, display: `${context.display}/${part.dir}` },
    exec: (file, args, options) => context.exec(file, args, { env, cwd: part.root, ...options }),
  }
}

const folderOf = ({ dir }: Pick<RepoFacts, 'dir'>) => dir.replaceAll('/', '-')

/** In the whole repository's terms. */
function placed({ dir, outcome }: Placed): CheckOutcome {
  if (!dir) return outcome
  const { summary, findings, output, config } = outcome
  const inRepository = (path: string) => posix.join(dir, path)
  return {
    ...outcome,
    summary: `${dir}: ${summary}`,
    findings: findings.map(found => ({
      ...found,
      ...(found.file ? { file: inRepository(found.file) } : { title: `${dir}: ${found.title}` }),
    })),
    output: {
      ...output,
      files: output.files.map(({ label, path }) => ({
        label: `${label}, ${dir}`,
        path: path.replace(`${REPORTS_DIR}/`, `${REPORTS_DIR}/${folderOf({ dir })}/`),
      })),
    },
    config: { ...config, files: config.files.map(inRepository) },
  }
}

const WORST: readonly Verdict[] = ['failed', 'needs_review', 'passed']

function together(outcomes: readonly [CheckOutcome, ...CheckOutcome[]]): CheckOutcome {
  const [first] = outcomes
  // Two places may have looked at the same file.
  const findings = [
    ...new Map(outcomes.flatMap(each => each.findings).map(each => [JSON.stringify(each), each])).values(),
  ]
  const configs = outcomes.map(({ config }) => config)
  const unique = (texts: readonly (string | null | undefined)[]) =>
    [...new Set(texts.filter(Boolean))].join(', ')
  return {
    looked: outcomes.every(({ looked }) => looked),
    status: WORST.find(status => outcomes.some(each => each.status === status))!,
    summary: outcomes.map(({ summary }) => summary).join(' · '),
    sub: findings.length ? plural(findings.length, 'finding') : null,
    tool: unique(outcomes.map(({ tool }) => tool)),
    what: outcomes.map(({ what }) => what).find(Boolean),
    findings,
    output: {
      stats: summed(outcomes.flatMap(({ output }) => output.stats)),
      files: outcomes.flatMap(({ output }) => output.files),
      links: outcomes.flatMap(({ output }) => output.links),
    },
    config: {
      ...first.config,
      tool: unique(configs.map(({ tool }) => tool)),
      command: configs.flatMap(({ command }) => command ?? []).join(' && ') || null,
      files: configs.flatMap(({ files }) => files),
      settings: configs.flatMap(({ settings }) => settings),
    },
  }
}

/** Counts are added up, whatever else they say stands side by side. */
function summed(stats: readonly CheckStat[]): CheckStat[] {
  const byLabel = new Map<string, CheckStat>()
  for (const stat of stats) {
    const known = byLabel.get(stat.label)
    const isCount = [known?.value, stat.value].every(value => /^\d+$/.test(value ?? ''))
    const value = !known
      ? stat.value
      : isCount && stat.label !== 'Exit code'
        ? String(Number(known.value) + Number(stat.value))
        : [...new Set([known.value, stat.value])].join(', ')
    byLabel.set(stat.label, { ...stat, value, tone: known?.tone === 'danger' ? 'danger' : stat.tone })
  }
  return [...byLabel.values()]
}

// ── What a script has run ────────────────────────────────────────────────────────────────────────────────────────

/** "> eslint .", "$ eslint .", "web:lint: > eslint .", "packages/web lint$ eslint ." */
const ECHO = /^(?:\S+ )?\S*[>$│] ?(?=\S)(.+)$/gm

/** A script that is called by another: "npm run -s lint:js" and "yarn lint:js" don't show its command. */
const calls = (script: string, name: string): boolean =>
  /\b(?:run|run-[sp]|npm-run-all|yarn|pnpm|bun)\s/.test(script) && script.split(/[\s"']+/).includes(name)

/** "npm run lint:js || true" says nothing of how that has ended. */
const ENDS_WELL = /(?:\|\||;)\s*(?:true|:|exit 0|echo\b[^&|;]*)\s*$/

/** The commands that a script has called, by its own text, and as package managers show them. */
export const commandsIn = (script: string, output: string, { node }: Pick<RepoFacts, 'node'>): string[] =>
  ENDS_WELL.test(script)
    ? []
    : [
        script,
        ...Object.entries(node?.scripts ?? {}).flatMap(([name, text]) => (calls(script, name) ? text : [])),
        ...Array.from(output.matchAll(ECHO), ([, command]) => command!),
      ]

/** "> web@1.0.0 test", "web:test: …", "packages/web test$ …", "[web]: …", and "cd packages/web" in the script itself */
export function runsIn(
  { dir, name }: Pick<RepoFacts, 'dir' | 'name'>,
  script: string,
  output: string,
): boolean {
  const [folder, called] = [dir, name].map(text => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
  const scope = '(?:@[^/\\s]+/)?'
  const echoed = new RegExp(
    `^(?:> ${scope}${called}(?:@\\S*)? |${scope}${called}:[\\w:-]+: |\\[${scope}${called}\\]|${folder} [\\w:-]+[$:])`,
    'm',
  )
  return echoed.test(output) || new RegExp(`(?:^|[\\s=/'"])${folder}(?=$|[\\s/'"&;])`).test(script)
}
