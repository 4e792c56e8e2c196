// Begins the work of stage 04 that a person has asked for, or an automatic gate for them, once the design tool that it needs is there.

import { OS } from '../../../core/platform'
import { fail, ok, type Result } from '../../../core/result'
import type { RunLogChunk } from '../../../session/records'
import { keepStep } from '../../common/kept-step'
import { line } from '../../common/log'
import type { Step } from '../../common/record'
import { newestRun, workNow } from '../../common/record'
import { closeFailedRun, interruptionOf, stoppedBeforeReview } from '../../common/runs'
import { whySentBack } from '../../common/sent-back'
import { newStep, takeStep } from '../../common/steps'
import { refusedNow } from '../../common/work'
import { eventLine } from '../event-line'
import { penInstalled } from '../pen-dev'
import { driver } from './driver'
import { cleanFigmaLink, figmaNodeOf } from './figma/link'
import { feedbackOf, scopeLabel, toolName } from './lines'
import {
  BUSY,
  isPenMissing,
  lockMessage,
  modeOf,
  penMissingFailure,
  phaseOf,
  type Stage04Memory,
} from './memory'
import type { DesignScope, DesignSource, Stage04View } from './records'
import { cleanScope } from './scope'
import { pickedDocument, readSources } from './sources'
import { store } from './store'

type Answer = Promise<Result<Stage04View>>

/** The answer when nothing can be designed now. Null: it can. */
function whyRefused(record: Stage04Memory): Result<never> | null {
  const phase = phaseOf(record)
  if (phase === 'locked') return fail('invalid_state', lockMessage(record))
  if (phase === 'approved' && !record.stage.stale) {
    return fail('invalid_state', 'This stage is already approved.')
  }
  return null
}

// ── Beginning the work ───────────────────────────────────────────────────────────────────────────────────────────

/** What the run's log says of the request. */
function requestLines(record: Stage04Memory, scope: DesignScope): RunLogChunk[] {
  const { product, styleguide } = record
  const versions = {
    productVersion: product?.currentVersion ?? null,
    styleguideVersion: styleguide?.currentVersion ?? null,
  }
  const inputs = eventLine({ type: 'inputs', scope, ...versions })
  if (scope.kind !== 'import') return [line.user(feedbackOf(scope) ?? `Design ${scopeLabel(scope)}.`), inputs]
  const { source } = scope
  const request = `Import the design from ${toolName(source.toolId)}: ${source.label}.`
  return [line.user(request), inputs, eventLine({ type: 'source', source })]
}

/** `file`: the path of the document that is imported. */
const beginNew = (record: Stage04Memory, scope: DesignScope, file?: string): Answer =>
  beginStep(record, { ...newStep(record, requestLines(record, scope), { scope }), ...(file && { file }) })

/** Begins a request, or goes on with one that was stopped. Without Pen.dev no run begins, and the request waits for it. */
async function beginStep(record: Stage04Memory, step: Step): Answer {
  const scope = step.params.scope as DesignScope
  const isInFigma = scope.kind === 'import' && scope.source.toolId === 'figma'
  const isToolHere = isInFigma || (await penInstalled())
  const refused = refusedNow(record, BUSY)
  if (refused) return refused
  if (!isToolHere) return waitForPen(record, step)
  const screenIds = scope.kind === 'screens' ? scope.screenIds : []
  return takeStep(driver, record, step, { ...workNow('Starting…'), scope: scope.kind, screenIds })
}

async function waitForPen(record: Stage04Memory, step: Step): Answer {
  const error = penMissingFailure()
  record.step = { ...step, error }
  keepStep(record)
  const newest = newestRun(record)
  // As long as it has a queued run, the stage can't be taken out of the pipeline.
  if (newest?.status === 'queued') await closeFailedRun(store, record, newest, error, { hasBegun: false })
  record.error = error
  store.emit(record)
  return store.reply(record)
}

// ── Requests ─────────────────────────────────────────────────────────────────────────────────────────────────────

export const generate = (projectId: string, raw: unknown): Answer =>
  store.change(projectId, record => {
    const refused = whyRefused(record)
    if (refused) return refused
    if (modeOf(record) === 'import') {
      return fail('invalid_state', 'This stage imports its design. Import it again to bring in changes.')
    }
    const scope = cleanScope(raw, record)
    if (!scope) return fail('validation_failed', 'That request couldn’t be read.')
    if (scope.kind !== 'all' && !record.inventory) {
      return fail('invalid_state', 'Design the screen flow first.')
    }
    return beginNew(record, scope)
  })

/** Goes on with the last request from where it stopped. */
export const retry = (projectId: string): Answer =>
  store.change(projectId, record => {
    if (record.step) return beginStep(record, record.step)

    // Without a step of its own, this computer goes on with a request that another one was working on.
    const { scope } = record
    const wasStopped = wasStoppedBeforeReview(record)
    // The screens are there and only have to be saved: no agent is needed for that.
    if (scope && wasStopped && record.progress.step === 'read') {
      return beginStep(record, newStep(record, [], { scope }))
    }
    const wasCutOff = wasStopped || interruptionOf(record.runs) !== null
    if (!scope || !wasCutOff || phaseOf(record) === 'approved') {
      return fail('invalid_state', 'There is nothing to retry.')
    }
    const needsPickedFile = scope.kind === 'import' && scope.source.toolId === 'pen_dev'
    return needsPickedFile ? fail('validation_failed', 'Pick the .pen file again.') : beginNew(record, scope)
  })

/** The screens are there, but their run was stopped before it could hand them over for review. */
const wasStoppedBeforeReview = (record: Stage04Memory): boolean =>
  phaseOf(record) === 'review' && stoppedBeforeReview(record) !== null

/**
 * For an automatic gate or a teammate: goes on with what waits here, or has the whole flow designed. An import can only be begun by a
 * person.
 */
export const beginDesign = (projectId: string): Answer =>
  store.change(
    projectId,
    async record => {
      const refused = whyRefused(record)
      if (refused) return refused
      if (modeOf(record) === 'import') return fail('open_stage', 'Open the stage to import its design.')
      if (!record.step && wasStoppedBeforeReview(record)) return retry(projectId)
      const isWaiting = phaseOf(record) === 'not_started' || newestRun(record)?.status === 'queued'
      if (!record.step && !isWaiting) return store.reply(record)

      const begun = await (record.step
        ? beginStep(record, record.step)
        : beginNew(record, { kind: 'all', feedback: await whySentBack(record) }))
      // The stage's screen shows how to get Pen.dev, or how to go on without it.
      return record.error && isPenMissing(record.error)
        ? fail('open_stage', record.error.message, record.error.data)
        : begun
    },
    { reload: true },
  )

// ── Imports ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const importDesign = (projectId: string, raw: unknown): Answer =>
  store.use(projectId, async record => {
    if (modeOf(record) !== 'import') {
      return fail('invalid_state', 'This stage designs its screens instead of importing them.')
    }
    const refused = refusedNow(record, 'The design is still being imported.') ?? whyRefused(record)
    if (refused) return refused
    const input = (raw ?? {}) as Record<string, unknown>
    record.sources = await readSources()
    const option = record.sources.find(({ toolId }) => toolId === input.toolId)
    if (!option) return fail('validation_failed', 'Pick where to import the design from.')
    if (!option.ready) {
      store.emit(record)
      return fail('source_unavailable', option.reason ?? `${option.name} isn’t ready on ${OS.thisDevice}.`)
    }
    const chosen = option.toolId === 'pen_dev' ? penSource(input.file) : figmaSource(input.link)
    if (!chosen.ok) return chosen
    const { source, file } = chosen.data
    return beginNew(record, { kind: 'import', source }, file)
  })

/** `file`: the path of the picked document. Figma's designs have none. */
type ChosenSource = Result<{ source: DesignSource; file?: string }>

function penSource(token: unknown): ChosenSource {
  const document = pickedDocument(token)
  if (!document) return fail('validation_failed', 'Pick the .pen file again.')
  const source = { toolId: 'pen_dev' as const, label: document.name, link: null, nodeId: null }
  return ok({ source, file: document.path })
}

function figmaSource(typed: unknown): ChosenSource {
  const isTyped = typeof typed === 'string' && typed.trim() !== ''
  const link = isTyped ? cleanFigmaLink(typed) : null
  if (isTyped && !link) return fail('validation_failed', 'That isn’t a link to a design file on figma.com.')
  const label = link ?? 'The file open in Figma'
  return ok({ source: { toolId: 'figma', label, link, nodeId: figmaNodeOf(link) } })
}
