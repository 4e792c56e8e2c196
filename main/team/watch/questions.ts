// What stages on this computer stand still for while the services see nothing: an agent has asked something, a turn has failed
// within its run, a rework has come to nothing. The user may be away.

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
import { repeatLook } from './beat'
import { isOf, isWithTeammate, openStage } from './stage-notices'
import { knownProjects, reread } from './stages'

const LOOK_MS = 2000
/** After so long away from the stage, the user may not know of the question. */
const AWAY_MS = 60_000

interface Standstill {
  pref: 'waitingOnYou' | 'stageFailed'
  title: string
  body: string
  /** For a question, how the stage stands until it is answered. */
  waitsWhile?: StageStatus[]
}

/** Null: the stage is at work, or the services know how it stands. */
export function standstillOf(view: StageView): Standstill | null {
  const { stage, run }: StageView = view
  const { error }: StageShown = view
  const turn = turnAt(view)
  if (!run || turn.who !== 'person') return null
  const titled = (what: string) => `${stageTag(stage.number)} ${what} — ${stage.name}`
  if (stage.status === 'running') {
    if (error) return { pref: 'stageFailed', title: titled('has stopped'), body: error }
    if (!turn.does) return null
    const body = `It goes on after ${uncapitalized(turn.does)}.`
    return { pref: 'waitingOnYou', title: titled('is waiting on you'), body, waitsWhile: ['running'] }
  }
  // The earlier result is in review again, as if nothing had been asked for.
  if (stage.status !== 'needs_review' || run.status !== 'failed') return null
  const body = run.error?.message ?? error ?? 'Open the stage to see why.'
  return { pref: 'stageFailed', title: titled('couldn’t be changed'), body }
}

interface LastLook {
  status: StageStatus
  isAtWork: boolean
  standstill: string | null
  isTold: boolean
}

const lastLooks = new Map<string, LastLook>()
/** The runs that this computer has worked on. */
const ownRuns = new Set<string>()
const lookedAt = new Map<number, number>()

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
  if (working) settleWaits(({ open, waitsWhile }) => isOf(open, view) && waitsWhile?.[0] === 'running')
  const key = `${project.id} ${stage.number}`
  const lastLook = lastLooks.get(key)
  const now = standstillOf(view)
  const standstillKey = now && `${run?.id} ${now.title} ${now.body}`
  const isSame = lastLook?.standstill === standstillKey
  // What was so before anybody here looked is no news.
  const isTold = isSame ? lastLook.isTold : !lastLook && stage.status !== 'running'
  const thisLook = { status: stage.status, isAtWork: working !== null, standstill: standstillKey }
  lastLooks.set(key, { ...thisLook, isTold })
  // One that has come to its end on this computer is told of at once, and not when the projects are next listed. What was read
  // before its work was over didn't count.
  if (lastLook && (lastLook.status !== thisLook.status || lastLook.isAtWork !== thisLook.isAtWork)) {
    reread(project.id)
  }

  // Between two steps a stage may seem to stand still for a moment.
  if (!now || !isSame || isTold) return
  if (Date.now() - (lookedAt.get(stage.number) ?? 0) < AWAY_MS) return
  lastLooks.set(key, { ...thisLook, isTold: true })
  // Others may only be looking at the stage.
  if (!run || !(ownRuns.has(run.id) || run.triggeredBy === (await ownMemberId()))) return
  if (await isWithTeammate({ projectId: project.id, stageNumber: stage.number })) return
  tellStandstill(stage, project, now)
}

/** An automatic gate has opened, and what follows on it needs a person. */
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

/** Somebody sits before a stage's screen. */
function noteLook(): void {
  const window = windowInFront()
  if (!window || shell().power.isIdle()) return
  const number = /#\/pipeline\/stage\/(\d+)/.exec(window.url)?.[1]
  if (number) lookedAt.set(Number(number), Date.now())
}
