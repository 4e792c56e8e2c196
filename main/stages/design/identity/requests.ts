// Begins the work of stage 03: a new generation, the rest of one that was stopped, or the first one when the pipeline starts the stage
// by itself.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { identityTask } from '../../../core/bridge/brand'
import { fail, ok, type Result } from '../../../core/result'
import { firstPendingBefore } from '../../../pipeline'
import { stageEnv } from '../../../session'
import type { RunLogChunk } from '../../../session/records'
import { line } from '../../common/log'
import { newestRun, pad2, workNow } from '../../common/record'
import { closeFailedRun, interruptionOf, stoppedBeforeReview } from '../../common/runs'
import { whySentBack } from '../../common/sent-back'
import { newStep, takeStep } from '../../common/steps'
import { isObject } from '../../common/text'
import { eventLine } from '../event-line'
import { cleanKit, type LogoUpload } from './brand-kit'
import { cleanBrief } from './brief'
import { checkImageModels, NO_IMAGES } from './drawing'
import { driver } from './driver'
import { type EngineChoice, preferredEngine, resolveEngine } from './engines'
import { directionForLog, type KnownLogos, kitForLog } from './logos-once'
import {
  briefOf,
  currentDirections,
  type IdentityInputs,
  type IdentityStep,
  needsBrand,
  type Progress,
  phaseOf,
  type Stage03Memory,
  selectedOf,
  whyUnfinished,
} from './memory'
import { newMark } from './paid-for'
import type { BrandKit, KitInput, Stage03View, Stage03Working } from './records'
import { store } from './store'

type Answer = Promise<Result<Stage03View>>

type ChosenEngine = Pick<EngineChoice, 'engine' | 'note'>
type Request = Pick<IdentityInputs, 'brief' | 'feedback' | 'scope' | 'task' | 'kit'> & {
  uploads: LogoUpload[]
}

export async function generate(projectId: string, raw: unknown): Answer {
  const prepared = await store.change(projectId, async record => {
    const request = refuse(record) ?? readRequest(record, raw)
    if (!request.ok) return request
    const engine = await chooseEngine(record, request.data.task)
    return engine.ok ? ok({ request: request.data, engine: engine.data }) : engine
  })
  if (!prepared.ok) return prepared
  return store.change(
    projectId,
    record => refuse(record) ?? begin(record, prepared.data.request, prepared.data.engine),
  )
}

/** The answer when nothing can be generated now. Null: it can. */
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

function readRequest(record: Stage03Memory, raw: unknown): Result<Request> {
  const request = isObject(raw) ? raw : {}
  const cleaned = cleanKit(request.kit, record.inputs?.kit ?? null)
  if (!cleaned.ok) return cleaned
  const { kit, uploads } = cleaned.data
  const feedback = givenText(request.feedback, LONGEST.feedback) || null
  const task = identityTask(kit, { hasFeedback: feedback !== null })

  const selected = request.scope === 'selected' && task === 'directions' ? selectedOf(record) : null
  if (selected && request.selected && request.selected !== selected) {
    return fail('conflict', `Direction ${selected} has been selected meanwhile. Look at it, then regenerate.`)
  }
  return ok({
    brief: cleanBrief(request.brief, record.project.name),
    feedback,
    scope: selected,
    task,
    kit,
    uploads,
  })
}

/** Refuses when nobody here can draw the marks, before an agent is paid for the rest. */
async function chooseEngine(
  record: Stage03Memory,
  task: IdentityInputs['task'],
): Promise<Result<ChosenEngine>> {
  // The user's own brand is taken as it is, so nobody has to draw anything.
  if (task === 'as_is') return ok({ engine: preferredEngine(record.stage), note: null })
  const draws = task === 'directions'
  const env = await stageEnv(record.project.id, record.stage.number)
  const choice = await resolveEngine(record, env, { draws })
  if (!draws || choice.engine === 'chatgpt') return ok(choice)

  const imageModels = await checkImageModels()
  if (imageModels.ok) return ok(choice)
  if (imageModels.error.code !== NO_IMAGES) return imageModels
  record.noImages = true
  record.error = imageModels.error
  const run = newestRun(record)
  // A queued run would wait for ever, and the stage couldn't be taken out of the pipeline meanwhile.
  if (run?.status === 'queued') {
    await closeFailedRun(store, record, run, imageModels.error, { hasBegun: false })
  }
  store.emit(record)
  return imageModels
}

function begin(
  record: Stage03Memory,
  { uploads, ...request }: Request,
  { engine, note }: ChosenEngine,
): Result<Stage03View> {
  const { feedback, scope, task, kit } = request
  const isAgain = currentDirections(record).length > 0
  const usualWords = {
    as_is: 'Use my brand kit.',
    complete: 'Complete my brand kit.',
    directions: isAgain ? 'Regenerate the logo directions.' : 'Generate the visual identity.',
  }

  // The logos that the log has already, since each is written only once. With a result from an earlier iteration these are none: the
  // logs of that one aren't read any more once this one has a run.
  const logos = record.stage.carried ? {} : { ...record.logos }
  const carried = record.stage.carried ? carriedOver(record, logos) : []
  const kitInLog = kitForLog(kit, logos)
  const inputs = {
    ...request,
    kit: kitInLog.kit,
    engine,
    engineNote: note,
    specVersion: record.spec?.currentVersion ?? null,
    productVersion: record.product?.currentVersion ?? null,
  }
  const lines = [
    ...carried,
    line.user(feedback ?? usualWords[task]),
    ...kitInLog.lines,
    eventLine({ type: 'inputs', ...inputs }),
  ]

  // Kept on disk until it is done, so that a crash doesn't lose what the user has asked for.
  const step: IdentityStep = {
    ...newStep(record, lines, runParams(record, request)),
    wants: { feedback, scope, task },
    uploads: uploads.map(({ name, ext, bytes }) => ({
      name,
      ext,
      base64: Buffer.from(bytes).toString('base64'),
    })),
  }
  return beginStep(record, step)
}

/** What the service keeps of the request, beside the run. */
const runParams = (
  record: Stage03Memory,
  { brief, feedback, scope, task, kit }: Omit<Request, 'uploads'>,
): Record<string, unknown> => ({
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
})

/** Says in this iteration's log what the stage has brought along from an earlier one: its directions, and what the user made of them. */
function carriedOver(record: Stage03Memory, logos: KnownLogos): RunLogChunk[] {
  const { edits, chosen, brief, samples } = record
  const directionsInLog = currentDirections(record).map(item => directionForLog(item, logos))
  const directions = directionsInLog.map(({ direction }) => direction)
  const state = { type: 'carried', directions, edits, chosen, brief, samples }
  return directions.length ? [...directionsInLog.flatMap(({ lines }) => lines), eventLine(state)] : []
}

function beginStep(record: Stage03Memory, step: IdentityStep): Result<Stage03View> {
  const { feedback, scope, task } = step.wants
  const regenerating = currentDirections(record).length > 0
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

/** Goes on with the last request from where it stopped. */
export async function retry(projectId: string): Answer {
  const checked = await store.change(projectId, async record => {
    const step = stoppedStep(record)
    return step ? (refuse(record) ?? checkRetry(record, step)) : NOTHING_TO_RETRY
  })
  if (!checked.ok) return checked
  return store.change(projectId, record => {
    const step = stoppedStep(record)
    return step ? beginStep(record, step) : NOTHING_TO_RETRY
  })
}

const NOTHING_TO_RETRY = fail('invalid_state', 'There is nothing to retry.')

function stoppedStep(record: Stage03Memory): IdentityStep | null {
  if (record.step) return record.step
  // Another computer was working on it: the log says how far it got.
  const whyOpen = interruptionOf(record.runs) ?? whyUnfinished(record)
  const isOpen = record.areDirectionsDue || whyOpen !== null
  return record.inputs && isOpen && phaseOf(record) !== 'approved'
    ? { ...newStep(record, []), wants: record.inputs }
    : null
}

/** Refuses when something has to be drawn still, and nobody here can. */
async function checkRetry(record: Stage03Memory, { wants, lines }: IdentityStep): Promise<Result<unknown>> {
  // As long as the request isn't in the log, the record tells of an earlier one.
  const isInLog = !lines.length
  if (isInLog && !record.areDirectionsDue) return ok(null)
  const isMade = isInLog && record.progress !== null && !(await lacksMarks(record, record.progress))
  return isMade ? ok(null) : chooseEngine(record, wants.task)
}

async function lacksMarks(record: Stage03Memory, progress: Progress): Promise<boolean> {
  if (record.inputs?.task !== 'directions') return false
  for (const { id } of progress.proposal.directions) {
    if (!progress.drawn[id] && !(record.checkout && (await newMark(record, id)))) return true
  }
  return false
}

/**
 * For an automatic gate or a teammate: goes on with what was stopped, or begins what was sent back or waits in the queue. A stage that
 * begins with the user's own brand has to wait for the user.
 */
export async function beginIdentity(projectId: string): Answer {
  const prepared = await store.change(
    projectId,
    async record => refuse(record) ?? ok({ record, feedback: await whySentBack(record) }),
    { reload: true },
  )
  if (!prepared.ok) return prepared

  const { record, feedback } = prepared.data
  if (record.step || (phaseOf(record) === 'review' && stoppedBeforeReview(record))) return retry(projectId)
  if (phaseOf(record) !== 'not_started' && newestRun(record)?.status !== 'queued') return store.reply(record)
  if (needsBrand(record)) return fail('open_stage', 'Open the stage to start it.')

  const kit = keptKit(record.inputs?.kit ?? null)
  // Feedback is for the direction that somebody has selected: the others stay as they are.
  return generate(projectId, { brief: briefOf(record), kit, feedback, scope: 'selected' })
}

/** The last run's kit, in the form in which a screen sends it. */
const keptKit = (kit: BrandKit | null): KitInput | null =>
  kit && { ...kit, logo: kit.logo && { keep: true }, logoDark: kit.logoDark && { keep: true } }
