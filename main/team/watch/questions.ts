// What stages on this computer wait for while their run goes on: an agent has asked something, and the user may be away. Only
// this computer knows of it.

import type { StageView } from '../../core/bridge/stage-views'
import { shell } from '../../core/shell'
import { peekAll } from '../../pipeline'
import { ownMemberId } from '../../session'
import { tell } from '../notices'
import { stageTag } from '../notices/detectors'
import { every } from './beat'
import { isWithTeammate } from './stage-notices'
import { knownProjects, reread } from './stages'

const LOOK_MS = 2000
/** Whoever has just had the question before their eyes knows of it. */
const AWAY_MS = 60_000

interface Question {
  waits: string
  isTold: boolean
}

const questions = new Map<string, Question>()
const statuses = new Map<string, string>()
const lookedAt = new Map<number, number>()

export function watchQuestions(): void {
  every(LOOK_MS, async () => {
    noteLook()
    for (const { id, name, repository } of knownProjects())
      for (const view of peekAll(id)) {
        followStatus(view)
        await follow(view, { name, repository })
      }
    return LOOK_MS
  })
}

/** A stage that has come to its end on this computer is told of at once, and not when the projects are next listed. */
function followStatus({ projectId, stage }: StageView): void {
  const key = `${projectId} ${stage.number}`
  const before = statuses.get(key)
  statuses.set(key, stage.status)
  if (before && before !== stage.status) reread(projectId)
}

async function follow(view: StageView, project: { name: string; repository: string }): Promise<void> {
  const { projectId, stage, run, working, waits } = view
  const key = `${projectId} ${stage.number}`
  if (stage.status !== 'running' || !run || working || !waits) {
    questions.delete(key)
    return
  }
  const known = questions.get(key)
  const question = known?.waits === waits ? known : { waits, isTold: false }
  questions.set(key, question)
  if (question.isTold || Date.now() - (lookedAt.get(stage.number) ?? 0) < AWAY_MS) return
  question.isTold = true
  // Others may only be looking at the stage.
  if (run.triggeredBy !== (await ownMemberId())) return
  if (await isWithTeammate({ projectId, stageNumber: stage.number })) return
  tell({
    pref: 'waitingOnYou',
    title: `${stageTag(stage.number)} is waiting on you — ${stage.name}`,
    body: `${project.name} — it goes on after ${waits.charAt(0).toLowerCase()}${waits.slice(1)}.`,
    inbox: {
      kind: 'waiting_on_you',
      meta: `${project.name} · ${stageTag(stage.number)}`,
      tone: 'warning',
      icon: 'hand',
      actionLabel: 'Open',
      actionIcon: 'arrow-right',
      open: {
        type: 'stage',
        projectId,
        projectName: project.name,
        repository: project.repository || null,
        stageNumber: stage.number,
        stageKind: stage.kind,
      },
    },
  })
}

/** Somebody sits before a stage's screen. */
function noteLook(): void {
  const window = shell().windows.focused()
  if (!window?.isVisible() || window.isMinimized() || shell().power.isIdle()) return
  const number = /#\/pipeline\/stage\/(\d+)/.exec(window.url)?.[1]
  if (number) lookedAt.set(Number(number), Date.now())
}
