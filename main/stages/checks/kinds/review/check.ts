// The check "LLM review": a coding agent compares the code with the documents that say what was to be built. The agent may only read. When
// the code has changed meanwhile, its answer doesn't count.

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

/** The file for the agent's whole answer, among the reports of the stage. */
const REPORT = 'llm-review.json'
/** The documents of earlier stages, beside the features document. */
const SPECS = [
  ...['SPEC.md', 'Build-plan.md', 'DESIGN.md'].map(name => `.vask/specs/${name}`),
  '.vask/design/screens.json',
  '.vask/specs/architecture.md',
]

/** Changes in this folder don't matter: the testing stage writes them itself. */
const OWN_FOLDER = '.vask/testing/'

/**
 * Counts where the context brings no `llm`. With round 1 and no `since`, such a run is a full
 * review, and new findings are allowed, as 1 is within `maxRounds`.
 */
const FIRST_ROUND: LlmReviewContext = { mode: 'balanced', maxRounds: 3, round: 1, previous: [], since: null }

export const llmReview: CheckDefinition = {
  key: 'llm_review',
  name: CHECKS.llm_review.name,
  toolId: 'claude_code',
  tool: (_, agent) => agent,
  onlyReads: true,
  // `||` and not `??`, so an empty name also falls back to PRODUCT.md.
  queued: (_, featuresDoc) => `vs ${featuresDoc || 'PRODUCT.md'}`,
  run: review,
}

/**
 * Settles the round first, then leaves early where the agent isn't needed, and only then takes the
 * turn. The answer is judged once it has passed three tests: the turn didn't fail, its text can be
 * parsed, and the agent has read some of the product.
 */
async function review(context: CheckContext): Promise<CheckOutcome> {
  const { repo, reports, shellEnv, stageTools, commit, timeoutMs, llm = FIRST_ROUND } = context
  const reportFile = join(reports, REPORT)
  // Removed before anything else, so that a run that ends early doesn't leave an earlier answer
  // behind as if it were its own. `force` lets a missing file pass.
  await rm(reportFile, { force: true })
  const round = await roundOf(context, llm)

  // The first readable features document is the one that counts. With none, `features` is null,
  // and the review goes on with the other specs.
  const [features = null] = await readablePaths(repo.root, context.featuresDocs)
  const specs = [...(features ? [features] : []), ...(await readablePaths(repo.root, SPECS))]
  const { engine } = await resolveAgent(shellEnv, stageTools)
  // Names the engine that is expected to do the review. `configAfter` replaces it when the turn is
  // over.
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

  // All three must hold. An unknown change is null, and `null?.size` isn't 0, so the review then
  // goes ahead. An earlier finding that is still open also needs another look, even if no file has
  // changed.
  if (round.isVerifying && !round.previous.length && round.changed?.size === 0) {
    return nothingToVerify(context, llm, config, meta)
  }
  if (!(await hasCode(context))) return { ...nothingToReview(), config }

  // Here a document that couldn't be read still lends its name to the prompts, though it is
  // missing from `specs`.
  const doc = basename(features ?? context.featuresDocs[0] ?? 'PRODUCT.md')
  const subject = { project: context.project.name, commit, specs, doc }
  const turn = await takeTurn(context, round, subject, llm.since)

  // Every outcome from here on carries this config, the failures too, since the agent has had its
  // turn.
  const turnConfig = configAfter(config, turn)
  const failure = turnFailure(turn, timeoutMs)
  if (failure) return { ...failure, config: turnConfig }
  const answer = parseReview(turn.text, round.isVerifying)
  if (!answer) return { ...noResult(turn), config: turnConfig }
  // Even a well-formed answer is dropped when the agent has read no file of the product.
  if (!turn.hasSeen) return { ...sawNoCode(turn), config: turnConfig }

  const judged = judgeReview(answer, round, await pathMapperFor(repo.root))
  writeReport(reportFile, answer, judged, llm, round)
  const { open, fresh, waiting, suggestions } = judged
  const findings = [...open, ...fresh]
  // Open and fresh findings decide the status. Waiting ones and suggestions don't: with two
  // waiting and nothing else, the check passes. Where nothing waits, `waiting.length` is 0, and
  // spreading 0 adds no field.
  return {
    hasLooked: true,
    status: findings.length ? 'needs_review' : 'passed',
    summary: summaryOf(answer, judged, round),
    sub: subOf(round, features),
    tool: turnConfig.tool,
    findings,
    noun: REVIEW_NOTES,
    output: {
      ...reviewOutput(answer, judged, round, turn.costUnknown ? null : turn.costUsd),
      files: [{ label: 'Review (JSON)', path: report(REPORT) }],
    },
    config: turnConfig,
    costUsd: turn.costUsd,
    review: { ...meta, suggestions: suggestions.length, ...(waiting.length && { waiting }) },
  }
}

/**
 * In balanced mode with three rounds at most, round 1 is a full review, rounds 2 and 3 verify and
 * may add findings, and round 4 verifies without new ones. Strict mode never verifies and allows
 * new findings in each round.
 */
async function roundOf({ reviewer }: CheckContext, llm: LlmReviewContext): Promise<ReviewRound> {
  const { mode, maxRounds, round, previous, since } = llm
  const isStrict = mode === 'strict'
  const isVerifying = !isStrict && round > 1
  // Fails when the last review's commit is gone, as after a rebase.
  const paths = isVerifying && since ? await reviewer?.changed(since).catch(() => null) : null
  // `changed` keeps null (not known) apart from an empty set (nothing has changed). If only
  // `.vask/testing/` has changes, the set is empty, so the stage's own files don't call for
  // another review.
  return {
    isStrict,
    isVerifying,
    allowsNew: isStrict || round <= maxRounds,
    number: round,
    previous,
    changed: paths ? new Set(paths.filter(path => !path.startsWith(OWN_FOLDER))) : null,
  }
}

const commandOf = (engine: Answer['engine']) => `${REVIEW_COMMAND[engine]} (read-only: Read, Grep, Glob)`

function subOf({ isVerifying, number }: ReviewRound, features: string | null): string | null {
  if (isVerifying) return `round ${number}`
  return features && `vs ${basename(features)}`
}

/**
 * Passes without asking the agent, so at no cost. `since` is set whenever `review` gets here,
 * because `changed` is known only with it.
 */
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

interface ReviewTurn extends Answer {
  /** Whether the agent has read any file of the product. */
  hasSeen: boolean
}

/** Has the agent take its turn, and shows what it does. `since` is the commit of the last review. */
async function takeTurn(
  { repo, timeoutMs, reviewer, log, progress }: CheckContext,
  round: ReviewRound,
  subject: ReviewSubject,
  since: string | null,
): Promise<ReviewTurn> {
  // `roundOf` gets by without a reviewer, but the turn can't.
  if (!reviewer) throw new Error('There is no agent for the review.')
  const tracker = new TurnTracker(repo.root)
  const sight = new Sight()
  const showNewLines = () => {
    for (const { kind, text } of tracker.drain()) log(text, LEVEL_OF[kind])
  }
  const showProgress = () => {
    // Until the first file is read, the activity is shown instead of a count.
    const { size } = tracker.filesRead
    const activity = round.isVerifying ? 'verifying' : 'reviewing'
    progress(size ? `${plural(size, 'file')} read` : activity)
  }

  progress(round.isVerifying ? 'verifying the earlier findings' : 'reading the specs')
  const orders = ordersFor(round, subject, since)
  const turn = await reviewer.once(orders, async () => {
    const answer = await reviewer.ask(({ name }) => ({
      ...REVIEW_TURN,
      ...orders,
      purpose: 'review',
      integrations: null,
      timeoutMs,
      writes: [],
      activity: () => `${name} is reviewing the code…`,
      onEvent(event) {
        // Comes before the tracker, whose early return below would otherwise keep events from
        // `sight`, and `hasSeen` could be wrong.
        sight.feed(event)
        if (!tracker.feed(event)) return
        showNewLines()
        showProgress()
      },
    }))
    // Some agents name their model only while they work.
    return { ...answer, model: answer.model ?? tracker.model, hasSeen: sight.hasSeen }
  })
  // Lines are logged only after events that the tracker responds to, so what is left over is
  // logged here.
  showNewLines()
  if (turn.stashed) log(`What changed meanwhile is kept in git stash: ${turn.stashed}`, 'warn')
  return turn
}

/**
 * Strict has to be tested first: a strict round isn't verifying either, so the second test would
 * give it the full prompt.
 */
function ordersFor(round: ReviewRound, subject: ReviewSubject, since: string | null) {
  const { doc } = subject
  if (round.isStrict) return { prompt: strictPrompt(subject), appendSystemPrompt: reviewProtocol(doc) }
  if (!round.isVerifying) return { prompt: fullPrompt(subject), appendSystemPrompt: fullProtocol(doc) }
  return { prompt: verifyPrompt(subject, round, since), appendSystemPrompt: verifyProtocol(doc) }
}

/** Names the agent that has really done the review: after a usage limit, that is another one. */
function configAfter(config: CheckConfig, { engine, model }: Answer): CheckConfig {
  // Cuts off an addition in square brackets at the end: "model-a [x]" becomes "model-a". Without a
  // model, the version is null and no setting is added.
  const name = model?.replace(/\s*\[.*\]$/, '')
  return {
    ...config,
    tool: AGENT_PRODUCT[engine],
    command: commandOf(engine),
    version: name ?? null,
    settings: [...config.settings, ...(name ? [{ label: 'Model', value: name }] : [])],
  }
}

/** The report is only there for people to read, so the outcome is the same when it can't be written. */
function writeReport(
  file: string,
  { whole }: ReviewAnswer,
  { open, fresh, suggestions }: Judged,
  { mode }: LlmReviewContext,
  { number: round, isVerifying: verifying }: ReviewRound,
): void {
  const findings = [...open, ...fresh].map(({ title }) => title)
  // Only titles are kept here, since `whole` has the reviewer's own wording. `plovin` is written
  // after the fields of `whole`, so it wins over one of the same name.
  const plovin = { mode, round, verifying, findings, suggestions }
  try {
    replaceFile(file, JSON.stringify({ ...whole, plovin }, null, 2))
  } catch {}
}
