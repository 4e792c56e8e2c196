// What stage 03 can be asked to make: a new identity, the rest of one that was stopped, or the first one without anybody there.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { identityTask } from '../../../core/bridge/brand'
import { fail, ok, type Result } from '../../../core/result'
import { firstPendingBefore } from '../../../pipeline'
import { stageEnv } from '../../../session'
import type { RunLogChunk } from '../../../session/records'
import { line } from '../../common/log'
import { newestRun, pad2, workNow } from '../../common/record'
import { close, interruptionOf, stoppedBeforeReview } from '../../common/runs'
import { sentBack } from '../../common/sent-back'
import { newStep, takeStep } from '../../common/steps'
import { isObject } from '../../common/text'
import { eventLine } from '../event-line'
import { cleanKit, type LogoUpload } from './brand-kit'
import { cleanBrief } from './brief'
import { canDraw, NO_IMAGES } from './drawing'
import { driver } from './driver'
import { type EngineChoice, preferredEngine, resolveEngine } from './engines'
import { directionForLog, type KnownLogos, kitForLog } from './logos-once'
import {
  type Asked,
  briefOf,
  directionsShown,
  type IdentityStep,
  needsBrand,
  type Progress,
  phaseOf,
  type Stage03Memory,
  selectedOf,
  unfinished,
} from './memory'
import { newMark } from './paid-for'
import type { BrandKit, KitInput, Stage03View, Stage03Working } from './records'
import { store } from './store'

type Answer = Promise<Result<Stage03View>>

type Worker = Pick<EngineChoice, 'engine' | 'note'>
type Request = Pick<Asked, 'brief' | 'feedback' | 'scope' | 'task' | 'kit'> & { uploads: LogoUpload[] }

export async function generate(projectId: string, raw: unknown): Answer {
  const asked = await store.change(projectId, async record => {
    const request = refuse(record) ?? requestOf(record, raw)
    if (!request.ok) return request
    const engine = await whoWorks(record, request.data.task)
    return engine.ok ? ok({ request: request.data, engine: engine.data }) : engine
  })
  if (!asked.ok) return asked
  return store.change(
    projectId,
    record => refuse(record) ?? begin(record, asked.data.request, asked.data.engine),
  )
}

function refuse(record: Stage03Memory): Result<never> | null {
  const phase = phaseOf(record)
  const pending = firstPendingBefore(record.project.stages, record.stage.number)
  if (phase === 'locked' && pending) {
    return fail('invalid_state', `Approve stage ${pad2(pending.number)} first.`)
  }
  const mayRunAgain = record.stage.stale || record.stage.carried
  if (phase === 'approved' && !mayRunAgain) return fail('invalid_state', 'This stage is already approved.')
  return null
}

function requestOf(record: Stage03Memory, raw: unknown): Result<Request> {
  const { brief, feedback: said, scope, selected: seen, kit: given } = isObject(raw) ? raw : {}
  const cleaned = cleanKit(given, record.asked?.kit ?? null)
  if (!cleaned.ok) return cleaned
  const { kit, uploads } = cleaned.data
  const feedback = givenText(said, LONGEST.feedback) || null
  const task = identityTask(kit, feedback !== null)
  const selected = scope === 'selected' && task === 'directions' ? selectedOf(record) : null
  if (selected && seen && seen !== selected) {
    return fail('conflict', `Direction ${selected} has been selected meanwhile. Look at it, then regenerate.`)
  }
  return ok({
    brief: cleanBrief(brief, record.project.name),
    feedback,
    scope: selected,
    task,
    kit,
    uploads,
  })
}

/** Nothing is begun, and no agent paid, for marks that nobody here can draw. */
async function whoWorks(record: Stage03Memory, task: Asked['task']): Promise<Result<Worker>> {
  if (task === 'as_is') return ok({ engine: preferredEngine(record.stage), note: null })
  const draws = task === 'directions'
  const choice = await resolveEngine(record, await stageEnv(record.project.id, record.stage.number), {
    draws,
  })
  if (!draws || choice.engine === 'chatgpt') return ok(choice)
  const can = await canDraw()
  if (can.ok) return ok(choice)
  if (can.error.code !== NO_IMAGES) return can
  record.noImages = true
  record.error = can.error
  const run = newestRun(record)
  // The run would wait for ever, and keep the stage in the pipeline.
  if (run?.status === 'queued') await close(store, record, run, can.error, false)
  store.emit(record)
  return can
}

function begin(
  record: Stage03Memory,
  { uploads, ...request }: Request,
  { engine, note }: Worker,
): Result<Stage03View> {
  const { brief, feedback, scope, task, kit } = request
  const isAgain = directionsShown(record).length > 0
  const words = {
    as_is: 'Use my brand kit.',
    complete: 'Complete my brand kit.',
    directions: isAgain ? 'Regenerate the logo directions.' : 'Generate the visual identity.',
  }
  // The logs of earlier iterations aren't read any more once this one has a run.
  const logos = record.stage.carried ? {} : { ...record.logos }
  const carried = record.stage.carried ? carriedOver(record, logos) : []
  const named = kitForLog(kit, logos)
  const inputs = {
    ...request,
    kit: named.kit,
    engine,
    engineNote: note,
    specVersion: record.spec?.currentVersion ?? null,
    productVersion: record.product?.currentVersion ?? null,
  }
  const lines = [
    ...carried,
    line.user(feedback ?? words[task]),
    ...named.lines,
    eventLine({ type: 'inputs', ...inputs }),
  ]
  const params = {
    brief,
    feedback,
    scope: scope ?? 'all',
    selectedLogoDirection: selectedOf(record),
    ...(kit && {
      brandKit: {
        logo: kit.logo?.fileName ?? null,
        logoDark: kit.logoDark?.fileName ?? null,
        colors: kit.colors.map(({ hex }) => hex),
        headingFont: kit.headingFont?.family ?? null,
        bodyFont: kit.bodyFont?.family ?? null,
        task,
      },
    }),
  }
  const step: IdentityStep = {
    ...newStep(record, lines, params),
    wants: { feedback, scope, task },
    uploads: uploads.map(({ name, ext, bytes }) => ({
      name,
      ext,
      base64: Buffer.from(bytes).toString('base64'),
    })),
  }
  return take(record, step)
}

/** What a stage that came from an earlier iteration has on show, for the log of this one. */
function carriedOver(record: Stage03Memory, logos: KnownLogos): RunLogChunk[] {
  const { edits, chosen, brief, samples } = record
  const named = directionsShown(record).map(item => directionForLog(item, logos))
  const directions = named.map(({ direction }) => direction)
  const state = { type: 'carried', directions, edits, chosen, brief, samples }
  return directions.length ? [...named.flatMap(({ lines }) => lines), eventLine(state)] : []
}

function take(record: Stage03Memory, step: IdentityStep): Result<Stage03View> {
  const { feedback, scope, task } = step.wants
  const regenerating = directionsShown(record).length > 0
  const working: Stage03Working = {
    ...workNow('Starting…'),
    regenerating,
    scope: scope ? 'selected' : 'all',
    direction: scope,
    feedback: regenerating ? feedback : null,
    task,
  }
  record.noImages = false
  return takeStep(driver, record, step, working)
}

/** The same request, from where it stopped. */
export async function retry(projectId: string): Answer {
  const looked = await store.change(projectId, async record => {
    const step = stoppedStep(record)
    return step ? (refuse(record) ?? lookAgain(record, step)) : NOTHING
  })
  if (!looked.ok) return looked
  return store.change(projectId, record => {
    const step = stoppedStep(record)
    return step ? take(record, step) : NOTHING
  })
}

const NOTHING = fail('invalid_state', 'There is nothing to retry.')

function stoppedStep(record: Stage03Memory): IdentityStep | null {
  if (record.step) return record.step
  // Another computer was working on it: the log says how far it got.
  const isOpen = record.isDue || interruptionOf(record.runs) || unfinished(record)
  return record.asked && isOpen && phaseOf(record) !== 'approved'
    ? { ...newStep(record, []), wants: record.asked }
    : null
}

/** Refuses when nobody can make what is missing. */
async function lookAgain(record: Stage03Memory, { wants, lines }: IdentityStep): Promise<Result<unknown>> {
  const isKnown = !lines.length
  if (isKnown && !record.isDue) return ok(null)
  const isMade = isKnown && record.progress !== null && !(await lacksMarks(record, record.progress))
  return isMade ? ok(null) : whoWorks(record, wants.task)
}

async function lacksMarks(record: Stage03Memory, progress: Progress | null): Promise<boolean> {
  if (!progress || record.asked?.task !== 'directions') return false
  for (const { id } of progress.proposal.directions) {
    if (!progress.drawn[id] && !(record.checkout && (await newMark(record, id)))) return true
  }
  return false
}

/** Takes up what was sent back or waits in the queue. What a brand consists of, only a person can say. */
export async function beginIdentity(projectId: string): Answer {
  const found = await store.change(
    projectId,
    async record => refuse(record) ?? ok({ record, feedback: await sentBack(record) }),
    true,
  )
  if (!found.ok) return found
  const { record, feedback } = found.data
  if (record.step || (phaseOf(record) === 'review' && stoppedBeforeReview(record))) return retry(projectId)
  if (phaseOf(record) !== 'not_started' && newestRun(record)?.status !== 'queued') return store.reply(record)
  if (needsBrand(record)) return fail('open_stage', 'Open the stage to start it.')
  const kit = keptKit(record.asked?.kit ?? null)
  // What was chosen before is mended, not replaced.
  return generate(projectId, { brief: briefOf(record), kit, feedback, scope: 'selected' })
}

const keptKit = (kit: BrandKit | null): KitInput | null =>
  kit && { ...kit, logo: kit.logo && { keep: true }, logoDark: kit.logoDark && { keep: true } }
