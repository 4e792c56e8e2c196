// Runs a check in all packages of a repository, since each may have tools of its own. The check begins at the root, and goes on with those
// packages that it hasn't covered from there. Only what has been looked at can pass.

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

/** How one check works in a single package. The whole repository counts as a package, too. */
export interface PackageCheck {
  /** Whether the tools that the check needs are set up there. */
  hasTools(part: RepoFacts): boolean | Promise<boolean>
  /** Runs the check in the package. */
  look(context: CheckContext): Promise<Look>
  /** The outcome for a package that lacks the tools, and that nothing else has covered. Null: it doesn't need them. */
  withoutTools?(context: CheckContext): Promise<CheckOutcome | null>
  /** The outcome when there was nothing to look at anywhere. */
  noneHasTools(context: CheckContext): CheckOutcome | Promise<CheckOutcome>
  /** The check runs even where packages couldn't be installed. */
  needsNoPackages?: true
  /** Tools for the product's code in other languages, wherever it stands. */
  languages?: readonly Language[]
  /** For a check that runs tests: a package isn't looked at again when some of its tests have run from another one. */
  tests?: Tests
  /**
   * Whether the package has a command of its own for the check. That one runs in any case, unless a look `covers` it: it may do more than run
   * the tests that have run from elsewhere.
   */
  hasOwnCommand?(part: RepoFacts): boolean
  /** What is said of packages that have nothing to run, when others have: "Without tests" */
  emptyLabel: string
}

export async function inPackages(context: CheckContext, check: PackageCheck): Promise<CheckOutcome> {
  const looks = await lookAtPackages(context, check)
  const looksWithoutLanguages = [...looks]
  for (const language of check.languages ?? []) {
    looks.push(...(await inLanguage(context, language, looksWithoutLanguages)))
  }

  // Where there was nothing to run doesn't count, unless it was like that everywhere.
  const nonEmpty = looks.filter(({ isEmpty }) => !isEmpty)
  const counting = nonEmpty.length ? nonEmpty : looks.slice(0, 1)
  if (!counting.length) return check.noneHasTools(context)

  const outcome = withLostTests(context, combineOutcomes(counting), looks)
  const emptyFolders = looks.filter(look => !counting.includes(look) && look.dir).map(({ dir }) => dir)
  return emptyFolders.length
    ? withStat(outcome, { label: check.emptyLabel, value: emptyFolders.join(', '), tone: null })
    : outcome
}

async function lookAtPackages(context: CheckContext, check: PackageCheck): Promise<Placed[]> {
  const { repo, signal, log } = context
  const looks: Placed[] = []
  for (const part of [repo, ...repo.packages]) {
    if (signal.aborted) break
    const { dir, installProblem } = part
    if (looks.some(({ covers }) => covers?.(part))) continue
    const hasRun = check.tests !== undefined && hasRunTests(part, looks, repo, check.tests)
    if (hasRun && !check.hasOwnCommand?.(part)) continue

    const partContext = await contextIn(context, part)
    if (installProblem && !check.needsNoPackages) {
      // Packages of a workspace share the problem: it is reported once.
      const covers = (other: RepoFacts) => other.installProblem === installProblem
      looks.push({ dir, covers, outcome: lacksPackages(partContext, installProblem) })
    } else if (await check.hasTools(part)) {
      if (dir) log(`In ${dir}:`)
      const look = await check.look(partContext)
      // Its own command runs none of the tests, and they have run from elsewhere.
      if (!hasRun || !look.isEmpty) looks.push({ dir, ...look })
    } else {
      const outcome = await check.withoutTools?.(partContext)
      if (outcome) looks.push({ dir, outcome })
    }
  }
  return looks
}

/** Whether tests of this very package have run already, from whichever package they were started. */
const hasRunTests = (
  part: RepoFacts,
  looks: readonly Placed[],
  { packages }: RepoFacts,
  { filePattern, owns }: Tests,
): boolean =>
  looks.some(({ dir, ranFiles = [] }) =>
    ranFiles.some(file => {
      const path = posix.join(dir, file)
      return filePattern.test(path) && packageOf(path, packages.filter(owns)) === part.dir
    }),
  )

/** Runs a language's tool in each package that has this language, unless it has covered the package from another one. */
export async function inLanguage(
  context: CheckContext,
  { isUsedIn, look, tests }: Language,
  earlierLooks: readonly Placed[] = [],
): Promise<Placed[]> {
  const { repo, signal, log } = context
  const looks: Placed[] = []
  for (const part of [repo, ...repo.packages]) {
    if (signal.aborted || looks.some(({ covers }) => covers?.(part))) continue
    if (tests && hasRunTests(part, [...earlierLooks, ...looks], repo, tests)) continue
    const partContext = await contextIn(context, part)
    if (!(await isUsedIn(partContext))) continue
    if (part.dir) log(`In ${part.dir}:`)
    looks.push({ dir: part.dir, ...(await look(partContext)) })
  }
  return looks
}

type PlacedOutcome = Pick<Placed, 'outcome' | 'dir'>

/** One outcome for several places. There must be at least one. */
export function combineOutcomes(looks: readonly PlacedOutcome[]): CheckOutcome {
  const outcomes = looks.map(inRepositoryTerms)
  return outcomes.length > 1 ? mergeOutcomes(outcomes) : outcomes[0]!
}

const withStat = (outcome: CheckOutcome, stat: CheckStat): CheckOutcome => ({
  ...outcome,
  output: { ...outcome.output, stats: [...(outcome.output?.stats ?? []), stat] },
})

/** A context in which the package is the whole repository. */
async function contextIn(context: CheckContext, part: RepoFacts): Promise<CheckContext> {
  if (!part.dir) return context
  const env = repoEnv(part, context.shellEnv)
  const reports = join(context.reports, reportsFolderOf(part))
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

/** "apps/web" has its reports in "apps-web". */
const reportsFolderOf = ({ dir }: Pick<RepoFacts, 'dir'>) => dir.replaceAll('/', '-')

/** An outcome of a package names paths in that package. Here they become paths in the repository. */
function inRepositoryTerms({ dir, outcome }: PlacedOutcome): CheckOutcome {
  if (!dir) return outcome
  const { summary, findings, config } = outcome
  const output = fullOutput(outcome)
  const inRepository = (path: string) => posix.join(dir, path)
  return {
    ...outcome,
    summary: `${dir}: ${summary}`,
    findings: findings.map(finding =>
      finding.file
        ? { ...finding, file: inRepository(finding.file) }
        : { ...finding, title: `${dir}: ${finding.title}` },
    ),
    output: {
      ...output,
      files: output.files.map(({ label, path }) => ({
        label: `${label}, ${dir}`,
        path: path.replace(`${REPORTS_DIR}/`, `${REPORTS_DIR}/${reportsFolderOf({ dir })}/`),
      })),
    },
    config: { ...config, files: config.files.map(inRepository) },
  }
}

function mergeOutcomes(outcomes: readonly CheckOutcome[]): CheckOutcome {
  // Two places may have looked at the same file.
  const findings = distinct(outcomes.flatMap(outcome => outcome.findings))
  const configs = outcomes.map(({ config }) => config)
  const outputs = outcomes.map(fullOutput)
  const unique = (texts: readonly (string | null | undefined)[]) =>
    [...new Set(texts.filter(Boolean))].join(', ')
  return {
    hasLooked: outcomes.every(({ hasLooked }) => hasLooked),
    status: worstOf(outcomes.map(({ status }) => status)),
    summary: outcomes.map(({ summary }) => summary).join(' · '),
    tool: unique(outcomes.map(({ tool }) => tool)),
    noun: outcomes.map(({ noun }) => noun).find(Boolean),
    findings,
    output: {
      stats: summed(outputs.flatMap(({ stats }) => stats)),
      files: outputs.flatMap(({ files }) => files),
      links: outputs.flatMap(({ links }) => links),
    },
    config: {
      ...outcomes[0]!.config,
      tool: unique(configs.map(({ tool }) => tool)),
      command: configs.flatMap(({ command }) => command ?? []).join(' && ') || null,
      files: configs.flatMap(({ files }) => files),
      settings: configs.flatMap(({ settings }) => settings),
    },
  }
}

/** Joins the figures that have the same label: counts are added up, and other values are listed. */
function summed(stats: readonly CheckStat[]): CheckStat[] {
  const byLabel = new Map<string, CheckStat>()
  for (const stat of stats) {
    const earlier = byLabel.get(stat.label)
    byLabel.set(stat.label, earlier ? addStat(earlier, stat) : stat)
  }
  return [...byLabel.values()]
}

function addStat(one: CheckStat, other: CheckStat): CheckStat {
  const areCounts = [one.value, other.value].every(value => /^\d+$/.test(value))
  const value =
    areCounts && one.label !== 'Exit code'
      ? String(Number(one.value) + Number(other.value))
      : [...new Set([one.value, other.value])].join(', ')
  return { ...other, value, tone: one.tone === 'danger' ? 'danger' : other.tone }
}
