// A coding agent compares the code with what was to be built. It may only read: when it has changed the code, its answer
// doesn't count. The user may.

import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { plural } from '../../../../../common/amounts'
import { CHECKS } from '../../../../../common/checks'
import { replaceFile } from '../../../../../common/node/replace-file'
import { AGENT_PRODUCT, resolveAgent, TurnTracker } from '../../../../agents'
import { REVIEW_TURN, readablePaths } from '../../../build'
import type { Answer } from '../../../common/turn'
import type { CheckContext, CheckDefinition } from '../../definition'
import { pathMapperFor } from '../../findings/source'
import { configOf, report } from '../../outcome'
import type { CheckConfig, CheckOutcome, LlmReviewContext, ReviewMeta } from '../../records'
import { hasCode } from '../../repository/sources'
import { LEVEL_OF } from '../../run/output'
import { parseReview, type ReviewAnswer } from './answer'
import { noResult, nothingToReview, sawNoCode, turnFailure } from './failure'
import { type Judged, judgeReview, REVIEW_NOTES, type ReviewRound } from './judge'
import {
  fullPrompt,
  fullProtocol,
  type ReviewSubject,
  reviewProtocol,
  strictPrompt,
  verifyPrompt,
  verifyProtocol,
} from './prompts'
import { Sight } from './sight'
import { REVIEW_COMMAND, reviewOutput, reviewSettings, summaryOf } from './words'

const REPORT = 'llm-review.json'
const SPECS = [
  ...['SPEC.md', 'Build-plan.md', 'DESIGN.md'].map(name => `.vask/specs/${name}`),
  '.vask/design/screens.json',
  '.vask/specs/architecture.md',
]

/** What the stage itself writes isn't the product. */
const OWN_FOLDER = '.vask/testing/'

const FIRST: LlmReviewContext = { mode: 'balanced', maxRounds: 3, round: 1, previous: [], since: null }

export const llmReview: CheckDefinition = {
  key: 'llm_review',
  name: CHECKS.llm_review.name,
  toolId: 'claude_code',
  tool: (_, agent) => agent,
  onlyReads: true,
  queued: (_, featuresDoc) => `vs ${featuresDoc || 'PRODUCT.md'}`,
  run: review,
}

async function review(context: CheckContext): Promise<CheckOutcome> {
  const { repo, reports, shellEnv, stageTools, commit, timeoutMs, llm = FIRST } = context
  const file = join(reports, REPORT)
  await rm(file, { force: true })
  const round = await roundOf(context, llm)
  const [features = null] = await readablePaths(repo.root, context.featuresDocs)
  const specs = [...(features ? [features] : []), ...(await readablePaths(repo.root, SPECS))]
  const { engine } = await resolveAgent(shellEnv, stageTools)
  const config = configOf(context, AGENT_PRODUCT[engine], {
    command: commandOf(engine),
    files: specs,
    settings: reviewSettings(round, features && basename(features), timeoutMs),
  })
  const meta: ReviewMeta = {
    mode: round.isVerifying ? 'verify' : 'full',
    round: round.number,
    commit: commit?.sha ?? null,
    suggestions: 0,
  }
  if (round.isVerifying && !round.previous.length && round.changed?.size === 0) {
    return nothingToVerify(context, llm, config, meta)
  }

  if (!(await hasCode(context))) return { ...nothingToReview(), config }

  const doc = basename(features ?? context.featuresDocs[0] ?? 'PRODUCT.md')
  const about = { project: context.project.name, commit, specs, doc }
  const answer = await turn(context, round, about, llm.since)
  const ran = ranWith(config, answer)
  const failure = turnFailure(answer, timeoutMs)
  if (failure) return { ...failure, config: ran }
  const said = parseReview(answer.text, round.isVerifying)
  if (!said) return { ...noResult(answer), config: ran }
  if (!answer.hasSeen) return { ...sawNoCode(answer), config: ran }

  const judged = judgeReview(said, round, await pathMapperFor(repo.root))
  writeReport(file, said, judged, llm, round)
  const { open, fresh, waiting, suggestions } = judged
  const findings = [...open, ...fresh]
  return {
    hasLooked: true,
    status: findings.length ? 'needs_review' : 'passed',
    summary: summaryOf(said, judged, round),
    sub: subOf(round, features),
    tool: ran.tool,
    findings,
    noun: REVIEW_NOTES,
    output: {
      ...reviewOutput(said, judged, round, answer.costUnknown ? null : answer.costUsd),
      files: [{ label: 'Review (JSON)', path: report(REPORT) }],
    },
    config: ran,
    costUsd: answer.costUsd,
    review: { ...meta, suggestions: suggestions.length, ...(waiting.length && { waiting }) },
  }
}

async function roundOf({ reviewer }: CheckContext, llm: LlmReviewContext): Promise<ReviewRound> {
  const { mode, maxRounds, round, previous, since } = llm
  const strict = mode === 'strict'
  const verifying = !strict && round > 1
  // The last review's commit may be gone by now.
  const paths = verifying && since ? await reviewer?.changed(since).catch(() => null) : null
  const changed = paths ? new Set(paths.filter(path => !path.startsWith(OWN_FOLDER))) : null
  return {
    isStrict: strict,
    isVerifying: verifying,
    allowsNew: strict || round <= maxRounds,
    number: round,
    previous,
    changed,
  }
}

const commandOf = (engine: Answer['engine']) => `${REVIEW_COMMAND[engine]} (read-only: Read, Grep, Glob)`

const subOf = ({ isVerifying: verifying, number: round }: ReviewRound, features: string | null) => {
  if (verifying) return `round ${round}`
  return features && `vs ${basename(features)}`
}

function nothingToVerify(
  { log }: CheckContext,
  { since }: LlmReviewContext,
  config: CheckConfig,
  review: ReviewMeta,
): CheckOutcome {
  log(
    `Nothing changed since the last review (${since?.slice(0, 7)}) and none of its findings is open: no new review needed.`,
    'ok',
  )
  const stat = { label: 'Review', value: `Round ${review.round} · nothing to verify`, tone: null }
  return {
    hasLooked: true,
    status: 'passed',
    summary: 'No change since the last review',
    sub: `round ${review.round}`,
    tool: config.tool,
    findings: [],
    costUsd: 0,
    output: { stats: [stat] },
    config,
    review,
  }
}

/** With the model that the agent itself has named, where its answer names none. */
async function turn(
  { repo, timeoutMs, reviewer, log, progress }: CheckContext,
  round: ReviewRound,
  about: ReviewSubject,
  since: string | null,
): Promise<Answer & { hasSeen: boolean }> {
  if (!reviewer) throw new Error('There is no agent for the review.')
  const tracker = new TurnTracker(repo.root)
  const sight = new Sight()
  const show = () => {
    for (const { kind, text } of tracker.drain()) log(text, LEVEL_OF[kind])
  }
  progress(round.isVerifying ? 'verifying the earlier findings' : 'reading the specs')
  const orders = ordersFor(round, about, since)
  const answer = await reviewer.once(orders, async () => {
    const given = await reviewer.ask(({ name }) => ({
      ...REVIEW_TURN,
      ...orders,
      purpose: 'review',
      integrations: null,
      timeoutMs,
      writes: [],
      activity: () => `${name} is reviewing the code…`,
      onEvent(event) {
        sight.feed(event)
        if (!tracker.feed(event)) return
        show()
        const { size } = tracker.filesRead
        const doing = round.isVerifying ? 'verifying' : 'reviewing'
        progress(size ? `${plural(size, 'file')} read` : doing)
      },
    }))
    return { ...given, model: given.model ?? tracker.model, hasSeen: sight.hasSeen }
  })
  show()
  if (answer.stashed) log(`What changed meanwhile is kept in git stash: ${answer.stashed}`, 'warn')
  return answer
}

function ordersFor(round: ReviewRound, about: ReviewSubject, since: string | null) {
  const { doc } = about
  if (round.isStrict) return { prompt: strictPrompt(about), appendSystemPrompt: reviewProtocol(doc) }
  if (!round.isVerifying) return { prompt: fullPrompt(about), appendSystemPrompt: fullProtocol(doc) }
  return { prompt: verifyPrompt(about, round, since), appendSystemPrompt: verifyProtocol(doc) }
}

/** After a usage limit, another agent has done the work. */
function ranWith(config: CheckConfig, { engine, model }: Answer): CheckConfig {
  const name = model?.replace(/\s*\[.*\]$/, '')
  return {
    ...config,
    tool: AGENT_PRODUCT[engine],
    command: commandOf(engine),
    version: name ?? null,
    settings: [...config.settings, ...(name ? [{ label: 'Model', value: name }] : [])],
  }
}

/** The outcome is the same without it. */
function writeReport(
  file: string,
  { whole }: ReviewAnswer,
  { open, fresh, suggestions }: Judged,
  { mode }: LlmReviewContext,
  { number: round, isVerifying: verifying }: ReviewRound,
): void {
  const findings = [...open, ...fresh].map(({ title }) => title)
  const plovin = { mode, round, verifying, findings, suggestions }
  try {
    replaceFile(file, JSON.stringify({ ...whole, plovin }, null, 2))
  } catch {}
}
