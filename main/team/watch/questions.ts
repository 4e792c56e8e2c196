// Tells the user when a stage on this computer stands still and the services don't know it: an agent has asked something, a turn has failed
// within its run, or a change of the result has come to nothing. The user may be away from the screen.

import { uncapitalized } from '../../../common/texts'
import { type StageShown, turnAt } from '../../../common/whose-turn'
import type { StageView } from '../../core/bridge/stage-view'
import { shell } from '../../core/shell'
import { windowInFront } from '../../core/window'
import { peekAll } from '../../pipeline'
import { getProject, inWorkspace, onSessionChange, ownMemberId } from '../../session'
import type { ProjectCard, Stage, StageStatus } from '../../session/records'
import { type HeldUp, onHeldUp } from '../../stages/starters'
import { settleWaits, tell } from '../notices'
import { stageTag } from '../notices/detectors'
import { projectShown } from '../people/presence'
import { repeatLook } from './beat'
import { isStageTarget, isWithTeammate, openStage } from './stage-notices'
import { knownProjects, reread } from './stages'

const LOOK_MS = 2000
/** If the user has looked at the stage less than this ago, they have seen the question. */
const AWAY_MS = 60_000

interface Standstill {
  pref: 'waitingOnYou' | 'stageFailed'
  title: string
  body: string
  /** For a question: the statuses that the stage can have until it is answered. */
  waitsWhile?: StageStatus[]
}

/** Null: the stage is at work, or the services know that it waits. */
export function standstillOf(view: StageView): Standstill | null {
  const { stage, run }: StageView = view
  // Views of stages mostly have an error, but the type that they have in common doesn't name it.
  const { error }: StageShown = view
  const turn = turnAt(view)
  if (!run || turn.who !== 'person') return null
  const titleFor = (event: string) => `${stageTag(stage.number)} ${event} — ${stage.name}`
  if (stage.status === 'running') {
    if (error) return { pref: 'stageFailed', title: titleFor('has stopped'), body: error }
    if (!turn.does) return null
    const body = `It goes on after ${uncapitalized(turn.does)}.`
    return { pref: 'waitingOnYou', title: titleFor('is waiting on you'), body, waitsWhile: ['running'] }
  }
  // A change of the result has failed. The earlier result is in review again, so the services see nothing special.
  if (stage.status !== 'needs_review' || run.status !== 'failed') return null
  const body = run.error?.message ?? error ?? 'Open the stage to see why.'
  return { pref: 'stageFailed', title: titleFor('couldn’t be changed'), body }
}

/** How a stage stood at the last look. */
interface LastLook {
  status: StageStatus
  isAtWork: boolean
  /** Stands for what the stage waited for. Null: it didn't stand still. */
  standstill: string | null
  /** The user was told of it, or needn't be. */
  isTold: boolean
}

const lastLooks = new Map<string, LastLook>()
/** Ids of the runs that this computer has worked on. */
const ownRuns = new Set<string>()
/** When the user has last looked at a stage's screen, by project and stage, as "prj_1 6". */
const lookedAt = new Map<string, number>()

export function watchQuestions(): void {
  onHeldUp(tellHeldUp)
  repeatLook(LOOK_MS, async () => {
    await lookAtQuestions()
    return LOOK_MS
  })
  onSessionChange(() => {
    lastLooks.clear()
    ownRuns.clear()
  })
}

export async function lookAtQuestions(): Promise<void> {
  noteLook()
  for (const { card, workspaceId } of knownProjects()) {
    for (const view of peekAll(card.id)) await inWorkspace(workspaceId, () => followStage(view, card))
  }
}

async function followStage(view: StageView, project: ProjectCard): Promise<void> {
  const { stage, run, working } = view
  if (run && working) ownRuns.add(run.id)
  // What a running stage has waited for is over once it works again.
  if (working) {
    settleWaits(({ open, waitsWhile }) => isStageTarget(open, view) && waitsWhile?.[0] === 'running')
  }
  const key = `${project.id} ${stage.number}`
  const lastLook = lastLooks.get(key)
  const standstill = standstillOf(view)
  const standstillKey = standstill && `${run?.id} ${standstill.title} ${standstill.body}`
  const isSame = lastLook?.standstill === standstillKey
  // At the first look, only a running stage can have news. All others may have stood like this for long.
  const isTold = isSame ? lastLook.isTold : !lastLook && stage.status !== 'running'
  const thisLook = { status: stage.status, isAtWork: working !== null, standstill: standstillKey }
  lastLooks.set(key, { ...thisLook, isTold })
  // A stage that has ended on this computer is read again at once, so that the user hears of it now and not when the projects are next
  // listed. What was read while it was at work didn't count.
  if (lastLook && (lastLook.status !== thisLook.status || lastLook.isAtWork !== thisLook.isAtWork)) {
    reread(project.id)
  }

  // Between two steps a stage may seem to stand still for a moment, so it has to be the same at two looks.
  if (!standstill || !isSame || isTold) return
  if (Date.now() - (lookedAt.get(key) ?? 0) < AWAY_MS) return
  lastLooks.set(key, { ...thisLook, isTold: true })
  // Colleagues may have this stage on their screens without working on it. They aren't told.
  if (!run || !(ownRuns.has(run.id) || run.triggeredBy === (await ownMemberId()))) return
  if (await isWithTeammate({ projectId: project.id, stageNumber: stage.number })) return
  tellStandstill(stage, project, standstill)
}

/** Tells the user that a gate has opened by itself, and that the next stage can't begin without them. */
export async function tellHeldUp({ projectId, stage, runId, waits, error }: HeldUp): Promise<void> {
  if (await isWithTeammate({ projectId, stageNumber: stage.number })) return
  const project = await getProject(projectId)
  if (!project.ok) return
  const { name, facts } = project.data
  tellStandstill(
    stage,
    { id: projectId, name, repository: facts.repository },
    {
      pref: 'waitingOnYou',
      title: `${stageTag(stage.number)} is waiting on you — ${stage.name}`,
      body: error ?? `It begins after ${uncapitalized(waits ?? '')}.`,
      id: `held-${runId}`,
      waitsWhile: ['not_started', 'queued'],
    },
  )
}

function tellStandstill(
  stage: Stage,
  project: Pick<ProjectCard, 'id' | 'name'> & { repository: string | null },
  { pref, title, body, id, waitsWhile }: Standstill & { id?: string },
): void {
  const isQuestion = pref === 'waitingOnYou'
  tell({
    id,
    pref,
    title,
    body,
    desktopBody: `${project.name} — ${body}`,
    inbox: {
      ...openStage({
        projectId: project.id,
        projectName: project.name,
        repository: project.repository || null,
        stageNumber: stage.number,
        stageName: stage.name,
        stageKind: stage.kind,
      }),
      kind: isQuestion ? 'waiting_on_you' : 'pipeline',
      tone: isQuestion ? 'warning' : 'danger',
      icon: isQuestion ? 'hand' : 'bell',
      waitsWhile,
    },
  })
}

/** Notes which stage the user is looking at, if any. */
function noteLook(): void {
  const window = windowInFront()
  if (!window || shell().power.isIdle()) return
  const number = /#\/pipeline\/stage\/(\d+)/.exec(window.url)?.[1]
  const projectId = projectShown()
  if (number && projectId) lookedAt.set(`${projectId} ${number}`, Date.now())
}
