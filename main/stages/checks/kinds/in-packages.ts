// A repository may have several packages, each with tools of its own. A check runs at the root, and then in each package that it
// hasn't covered from there: what nothing has looked at isn't green.

import { mkdir } from 'node:fs/promises'
import { join, posix } from 'node:path'
import type { CheckContext } from '../definition'
import { distinct } from '../findings/words'
import { fullOutput, REPORTS_DIR, worstOf } from '../outcome'
import type { CheckOutcome, CheckStat } from '../records'
import { repoEnv } from '../repository/commands'
import type { RepoFacts } from '../repository/records'
import { packageOf } from '../repository/sources'
import { lacksPackages } from './lacks-packages'
import type { Language, Look, Placed, Tests } from './look'
import { withLostTests } from './lost-tests'

export interface PackageCheck {
  /** The tools that the check needs are set up there. */
  hasTools(part: RepoFacts): boolean | Promise<boolean>
  look(context: CheckContext): Promise<Look>
  /** For a package that nothing has covered and that lacks the tools. Null: it needs none. */
  withoutTools?(context: CheckContext): Promise<CheckOutcome | null>
  /** Where no place has the tools. */
  noneHasTools(context: CheckContext): CheckOutcome | Promise<CheckOutcome>
  /** The check does without what a package manager installs. */
  needsNoPackages?: true
  /** What checks the product's code in other languages, wherever it stands. */
  languages?: readonly Language[]
  /** The tests of the product's packages: a package needs no look of its own where some of them have run. */
  tests?: Tests
  /** Those that have nothing to run, where others have: "Without tests" */
  emptyLabel: string
}

export async function inPackages(context: CheckContext, parts: PackageCheck): Promise<CheckOutcome> {
  const { repo, signal, log } = context
  const looks: Placed[] = []
  for (const part of [repo, ...repo.packages]) {
    if (signal.aborted) break
    const { dir, installProblem: lacks } = part
    if (looks.some(({ covers }) => covers?.(part))) continue
    if (parts.tests && hasRun(part, looks, repo, parts.tests)) continue
    const own = await within(context, part)
    if (lacks && !parts.needsNoPackages) {
      const covers = (other: RepoFacts) => other.installProblem === lacks
      looks.push({ dir, covers, outcome: lacksPackages(own, lacks) })
    } else if (await parts.hasTools(part)) {
      if (dir) log(`In ${dir}:`)
      looks.push({ dir, ...(await parts.look(own)) })
    } else {
      const outcome = await parts.withoutTools?.(own)
      if (outcome) looks.push({ dir, outcome })
    }
  }
  const done = [...looks]
  for (const language of parts.languages ?? []) looks.push(...(await inLanguage(context, language, done)))
  const full = looks.filter(({ isEmpty }) => !isEmpty)
  const shown = full.length ? full : looks.slice(0, 1)
  const lacking = looks.filter(look => !shown.includes(look) && look.dir).map(({ dir }) => dir)
  const [first, ...others] = shown
  if (!first) return parts.noneHasTools(context)
  const outcome = withLostTests(context, combineOutcomes([first, ...others]), looks)
  return lacking.length
    ? withStat(outcome, { label: parts.emptyLabel, value: lacking.join(', '), tone: null })
    : outcome
}

/** Whether a test of this very package has run already, whatever has started it. */
const hasRun = (
  part: RepoFacts,
  looks: readonly Placed[],
  { packages }: RepoFacts,
  { filePattern: files, owns }: Tests,
): boolean =>
  looks.some(({ dir, ranFiles: ran = [] }) =>
    ran.some(path => {
      const place = posix.join(dir, path)
      return files.test(place) && packageOf(place, packages.filter(owns)) === part.dir
    }),
  )

/** Once in each package that this language has, but for those that it has covered from above. */
export async function inLanguage(
  context: CheckContext,
  { isUsedIn: has, look, tests }: Language,
  done: readonly Placed[] = [],
): Promise<Placed[]> {
  const { repo, signal, log } = context
  const looks: Placed[] = []
  for (const part of [repo, ...repo.packages]) {
    if (signal.aborted || looks.some(({ covers }) => covers?.(part))) continue
    if (tests && hasRun(part, [...done, ...looks], repo, tests)) continue
    const own = await within(context, part)
    if (!(await has(own))) continue
    if (part.dir) log(`In ${part.dir}:`)
    looks.push({ dir: part.dir, ...(await look(own)) })
  }
  return looks
}

type PlacedOutcome = Pick<Placed, 'outcome' | 'dir'>

export function combineOutcomes(looks: readonly PlacedOutcome[]): CheckOutcome {
  const [first, ...others] = looks.map(placed)
  return others.length ? together([first!, ...others]) : first!
}

const withStat = (outcome: CheckOutcome, stat: CheckStat): CheckOutcome => ({
  ...outcome,
  output: { ...outcome.output, stats: [...(outcome.output?.stats ?? []), stat] },
})

/** As if the package were all that there is. */
async function within(context: CheckContext, part: RepoFacts): Promise<CheckContext> {
  if (!part.dir) return context
  const env = repoEnv(part, context.shellEnv)
  const reports = join(context.reports, folderOf(part))
  await mkdir(reports, { recursive: true })
  return {
    ...context,
    repo: part,
    env,
    reports,
    display: `${context.display}/${part.dir}`,
    exec: (file, args, options) => context.exec(file, args, { env, cwd: part.root, ...options }),
  }
}

const folderOf = ({ dir }: Pick<RepoFacts, 'dir'>) => dir.replaceAll('/', '-')

/** In the whole repository's terms. */
function placed({ dir, outcome }: PlacedOutcome): CheckOutcome {
  if (!dir) return outcome
  const { summary, findings, config } = outcome
  const output = fullOutput(outcome)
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

function together(outcomes: readonly [CheckOutcome, ...CheckOutcome[]]): CheckOutcome {
  const [first] = outcomes
  // Two places may have looked at the same file.
  const findings = distinct(outcomes.flatMap(each => each.findings))
  const configs = outcomes.map(({ config }) => config)
  const outputs = outcomes.map(fullOutput)
  const unique = (texts: readonly (string | null | undefined)[]) =>
    [...new Set(texts.filter(Boolean))].join(', ')
  return {
    hasLooked: outcomes.every(({ hasLooked: looked }) => looked),
    status: worstOf(outcomes.map(({ status }) => status)),
    summary: outcomes.map(({ summary }) => summary).join(' · '),
    tool: unique(outcomes.map(({ tool }) => tool)),
    noun: outcomes.map(({ noun: what }) => what).find(Boolean),
    findings,
    output: {
      stats: summed(outputs.flatMap(({ stats }) => stats)),
      files: outputs.flatMap(({ files }) => files),
      links: outputs.flatMap(({ links }) => links),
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
