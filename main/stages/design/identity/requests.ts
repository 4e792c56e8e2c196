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
  const asked = await store.change(projectId, async r => {
    const request = refuse(r) ?? requestOf(r, raw)
    if (!request.ok) return request
    const engine = await whoWorks(r, request.data.task)
    return engine.ok ? ok({ request: request.data, engine: engine.data }) : engine
  })
  if (!asked.ok) return asked
  return store.change(projectId, r => refuse(r) ?? begin(r, asked.data.request, asked.data.engine))
}

function refuse(r: Stage03Memory): Result<never> | null {
  const phase = phaseOf(r)
  const pending = firstPendingBefore(r.project.stages, r.stage.number)
  if (phase === 'locked' && pending) {
    return fail('invalid_state', `Approve stage ${pad2(pending.number)} first.`)
  }
  const mayRunAgain = r.stage.stale || r.stage.carried
  if (phase === 'approved' && !mayRunAgain) return fail('invalid_state', 'This stage is already approved.')
  return null
}

function requestOf(r: Stage03Memory, raw: unknown): Result<Request> {
  const { brief, feedback: said, scope, selected: seen, kit: given } = isObject(raw) ? raw : {}
  const cleaned = cleanKit(given, r.asked?.kit ?? null)
  if (!cleaned.ok) return cleaned
  const { kit, uploads } = cleaned.data
  const feedback = givenText(said, LONGEST.feedback) || null
  const task = identityTask(kit, feedback !== null)
  const selected = scope === 'selected' && task === 'directions' ? selectedOf(r) : null
  if (selected && seen && seen !== selected) {
    return fail('conflict', `Direction ${selected} has been selected meanwhile. Look at it, then regenerate.`)
  }
  return ok({
    brief: cleanBrief(brief, r.project.name),
    feedback,
    scope: selected,
    task,
    kit,
    uploads,
  })
}

/** Nothing is begun, and no agent paid, for marks that nobody here can draw. */
async function whoWorks(r: Stage03Memory, task: Asked['task']): Promise<Result<Worker>> {
  if (task === 'as_is') return ok({ engine: preferredEngine(r.stage), note: null })
  const draws = task === 'directions'
  const choice = await resolveEngine(r, await stageEnv(r.project.id, r.stage.number), { draws })
  if (!draws || choice.engine === 'chatgpt') return ok(choice)
  const can = await canDraw()
  if (can.ok) return ok(choice)
  if (can.error.code !== NO_IMAGES) return can
  r.noImages = true
  r.error = can.error
  const run = newestRun(r)
  // The run would wait for ever, and keep the stage in the pipeline.
  if (run?.status === 'queued') await close(store, r, run, can.error, false)
  store.emit(r)
  return can
}

function begin(
  r: Stage03Memory,
  { uploads, ...request }: Request,
  { engine, note }: Worker,
): Result<Stage03View> {
  const { brief, feedback, scope, task, kit } = request
  const isAgain = directionsShown(r).length > 0
  const words = {
    as_is: 'Use my brand kit.',
    complete: 'Complete my brand kit.',
    directions: isAgain ? 'Regenerate the logo directions.' : 'Generate the visual identity.',
  }
  // The logs of earlier iterations aren't read any more once this one has a run.
  const logos = r.stage.carried ? {} : { ...r.logos }
  const carried = r.stage.carried ? carriedOver(r, logos) : []
  const named = kitForLog(kit, logos)
  const inputs = {
    ...request,
    kit: named.kit,
    engine,
    engineNote: note,
    specVersion: r.spec?.currentVersion ?? null,
    productVersion: r.product?.currentVersion ?? null,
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
    selectedLogoDirection: selectedOf(r),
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
    ...newStep(r, lines, params),
    wants: { feedback, scope, task },
    uploads: uploads.map(({ name, ext, bytes }) => ({
      name,
      ext,
      base64: Buffer.from(bytes).toString('base64'),
    })),
  }
  return take(r, step)
}

/** What a stage that came from an earlier iteration has on show, for the log of this one. */
function carriedOver(r: Stage03Memory, logos: KnownLogos): RunLogChunk[] {
  const { edits, chosen, brief, samples } = r
  const named = directionsShown(r).map(item => directionForLog(item, logos))
  const directions = named.map(({ direction }) => direction)
  const state = { type: 'carried', directions, edits, chosen, brief, samples }
  return directions.length ? [...named.flatMap(({ lines }) => lines), eventLine(state)] : []
}

function take(r: Stage03Memory, step: IdentityStep): Result<Stage03View> {
  const { feedback, scope, task } = step.wants
  const regenerating = directionsShown(r).length > 0
  const working: Stage03Working = {
    ...workNow('Starting…'),
    regenerating,
    scope: scope ? 'selected' : 'all',
    direction: scope,
    feedback: regenerating ? feedback : null,
    task,
  }
  r.noImages = false
  return takeStep(driver, r, step, working)
}

/** The same request, from where it stopped. */
export async function retry(projectId: string): Answer {
  const looked = await store.change(projectId, async r => {
    const step = stoppedStep(r)
    return step ? (refuse(r) ?? lookAgain(r, step)) : NOTHING
  })
  if (!looked.ok) return looked
  return store.change(projectId, r => {
    const step = stoppedStep(r)
    return step ? take(r, step) : NOTHING
  })
}

const NOTHING = fail('invalid_state', 'There is nothing to retry.')

function stoppedStep(r: Stage03Memory): IdentityStep | null {
  if (r.step) return r.step
  // Another computer was working on it: the log says how far it got.
  const isOpen = r.isDue || interruptionOf(r.runs) || unfinished(r)
  return r.asked && isOpen && phaseOf(r) !== 'approved' ? { ...newStep(r, []), wants: r.asked } : null
}

/** Refuses when nobody can make what is missing. */
async function lookAgain(r: Stage03Memory, { wants, lines }: IdentityStep): Promise<Result<unknown>> {
  const isKnown = !lines.length
  if (isKnown && !r.isDue) return ok(null)
  const isMade = isKnown && r.progress !== null && !(await lacksMarks(r, r.progress))
  return isMade ? ok(null) : whoWorks(r, wants.task)
}

async function lacksMarks(r: Stage03Memory, progress: Progress | null): Promise<boolean> {
  if (!progress || r.asked?.task !== 'directions') return false
  for (const { id } of progress.proposal.directions) {
    if (!progress.drawn[id] && !(r.checkout && (await newMark(r, id)))) return true
  }
  return false
}

/** Takes up what was sent back or waits in the queue. What a brand consists of, only a person can say. */
export async function beginIdentity(projectId: string): Answer {
  const found = await store.change(
    projectId,
    async r => refuse(r) ?? ok({ r, feedback: await sentBack(r) }),
    true,
  )
  if (!found.ok) return found
  const { r, feedback } = found.data
  if (r.step || (phaseOf(r) === 'review' && stoppedBeforeReview(r))) return retry(projectId)
  if (phaseOf(r) !== 'not_started' && newestRun(r)?.status !== 'queued') return store.reply(r)
  if (needsBrand(r)) return fail('open_stage', 'Open the stage to start it.')
  const kit = keptKit(r.asked?.kit ?? null)
  // What was chosen before is mended, not replaced.
  return generate(projectId, { brief: briefOf(r), kit, feedback, scope: 'selected' })
}

const keptKit = (kit: BrandKit | null): KitInput | null =>
  kit && { ...kit, logo: kit.logo && { keep: true }, logoDark: kit.logoDark && { keep: true } }
