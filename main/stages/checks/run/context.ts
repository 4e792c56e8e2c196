// Makes the context that a check runs with: its folder, its environment, and what shows its output and progress.

import { isAgentFixable, isNoResult } from '../../../../common/finding-rules'
import { stageOfKind } from '../../../../common/stage-kinds'
import { redact } from '../../../core/process'
import type { Tree } from '../../../git'
import { currentCode, featuresDocPaths } from '../../../git'
import type { Drive } from '../../common/drive'
import { askOnce } from '../../common/paid'
import { targetOf } from '../../common/record'
import { askAgent } from '../../common/turn'
import type { CheckContext, CheckState, TestedByCommand } from '../definition'
import { UI_TESTS } from '../kinds/test-verdict'
import type { Stage07Memory } from '../memory'
import type { CheckConfig, FindingRecord, LlmReviewContext, NewFinding } from '../records'
import { repoEnv } from '../repository/commands'
import { isUnfinished } from '../rows'
import { store } from '../store'
import { asMerged } from './as-merged'
import { execIn } from './exec'
import type { AddLine } from './terminal'

/** Where a check works, once the packages are installed there. */
export interface Place {
  /** The checkout. */
  tree: Tree
  /** Full path of the folder for the tools' reports. */
  reports: string
}

/** The testing time limit, for each program of a check. */
export const stepMs = ({ policy }: Pick<Stage07Memory, 'policy'>): number => policy.timeoutMinutes * 60_000

interface ContextEvents {
  add: AddLine
  /** A program has taken longer than it may. */
  onLimit(): void
  /** The check leaves out the user's files that aren't part of the product. */
  onLeavingOut(): void
}

export function contextOf(
  record: Stage07Memory,
  drive: Drive,
  { tree, reports }: Place,
  row: CheckState,
  { add, onLimit, onLeavingOut }: ContextEvents,
): CheckContext {
  const { project, stage } = record
  const { env: shellEnv, signal, run } = drive
  const repo = record.repo!
  const common = { repo, signal, env: repoEnv(repo, shellEnv), timeoutMs: stepMs(record) }
  const isReview = row.def.key === 'llm_review'
  return {
    ...common,
    shellEnv,
    reports,
    stageTools: stage.tools,
    runId: run.id,
    commit: record.commit,
    featuresDocs: featuresDocPaths(stageOfKind(project.stages, 'features') ?? { artifactName: '' }),
    display: record.checkout?.display ?? tree.path,
    project,
    repository: record.github ?? project.facts.repository ?? '',
    openFindings: findingsToReview(row.findings),
    ...(isReview && {
      llm: reviewContext(record, row),
      reviewer: {
        ask: askOf => askAgent(record, drive, tree, askOf),
        once: async (question, ask) => askOnce(record, [await tree.snapshot(), question], ask),
        changed: since => tree.changedFiles(since),
      },
    }),
    testedByCommand: async () =>
      testedByCommand(record, (await currentCode(targetOf(record), { env: shellEnv })).code),
    async keptByUser() {
      onLeavingOut()
      const { usersFiles } = await currentCode(targetOf(record), { env: shellEnv })
      return usersFiles.flatMap(({ path, belongs }) => (belongs ? [] : path))
    },
    writtenByChecks: async () => (await currentCode(targetOf(record), { env: shellEnv })).writtenByChecks,
    asMerged(work) {
      onLeavingOut()
      return asMerged(targetOf(record), drive, tree, work)
    },
    log: (text, level) => add(redact(text), level),
    progress(sub, fraction = null) {
      row.sub = sub
      row.progress = fraction
      store.emit(record)
    },
    exec: execIn({ ...common, add, onLimit }),
  }
}

/**
 * `code` identifies the code that there is now. Results of other code say nothing of it, nor do those of a command that
 * couldn't run here, as without a browser.
 */
export function testedByCommand(
  { checks }: Pick<Stage07Memory, 'checks'>,
  code: string | null,
): TestedByCommand {
  const unitTests = checks.find(({ def }) => def.key === 'unit')
  const hasResult =
    unitTests !== undefined &&
    !isUnfinished(unitTests) &&
    !unitTests.canceled &&
    !unitTests.findings.some(({ rule, resolution }) => resolution !== 'fixed' && isNoResult(rule))
  const isCurrent = hasResult && code !== null && unitTests.code === code
  return {
    uiTests: isCurrent ? settingsNamed(UI_TESTS, unitTests.config) : [],
    hasPassed: isCurrent && unitTests.status === 'passed',
  }
}

const settingsNamed = (name: string, config: CheckConfig | null): string[] =>
  (config?.settings ?? []).flatMap(({ label, value }) => (label === name ? value : []))

/** The LLM review goes on from the last one of this run, or else from the last one of an earlier run. */
export function reviewContext(
  { policy, reviewCarry }: Pick<Stage07Memory, 'policy' | 'reviewCarry'>,
  { review, findings }: Pick<CheckState, 'review' | 'findings'>,
): LlmReviewContext {
  const last = review ? { meta: review, previous: findingsToReview(findings) } : reviewCarry
  return {
    mode: policy.llmReview,
    maxRounds: policy.llmReviewRounds,
    round: (last?.meta.round ?? 0) + 1,
    previous: [...(last?.previous ?? []), ...(last?.meta.waiting ?? [])],
    since: last?.meta.commit ?? null,
  }
}

/**
 * Open findings that an agent can fix: the next attempt looks whether they are. `isOpen` may let others pass as well, as those that were
 * only closed because a newer run has begun.
 */
export const findingsToReview = (
  findings: readonly FindingRecord[],
  isOpen = ({ resolution }: FindingRecord) => resolution === 'open',
): NewFinding[] =>
  findings
    .filter(finding => isOpen(finding) && isAgentFixable(finding.rule))
    .map(({ severity, title, file, line, rule, snippet, fixHint }) => ({
      severity,
      title,
      file,
      line,
      rule,
      snippet,
      fixHint,
    }))
