// How the user is told that a stage has finished, failed, waits for them or puts the product online.

import { setTimeout as sleep } from 'node:timers/promises'
import { makes } from '../../../common/stage-kinds'
import { getProject, may, ownMemberId } from '../../session'
import type { Stage, StageKind } from '../../session/records'
import { type News, tell } from '../notices'
import {
  type AttentionNotice,
  completionMessage,
  type StageCompletion,
  type StagePlace,
  stageTag,
} from '../notices/detectors'
import type { InboxTarget, NotificationPref } from '../records'
import { crewOverview, isOrchestrated } from '../teammates'

const RELEASE_MS = 5000

const deploys = (kind: StageKind | null): boolean => makes(kind, 'deployment')

export const openStage = (place: Omit<StagePlace, 'key'>) =>
  ({
    meta: [place.projectName, stageTag(place.stageNumber)].filter(Boolean).join(' · '),
    actionLabel: 'Open',
    actionIcon: 'arrow-right',
    open: {
      type: 'stage',
      projectId: place.projectId,
      projectName: place.projectName,
      repository: place.repository,
      stageNumber: place.stageNumber,
      stageKind: place.stageKind,
    },
  }) satisfies Partial<News['inbox']>

export const isOf = (
  open: InboxTarget,
  { projectId, stage }: { projectId: string; stage: Pick<Stage, 'number'> },
): boolean => open.type === 'stage' && open.projectId === projectId && open.stageNumber === stage.number

const titleFor = ({ stageNumber, stageName }: StagePlace, what: string): string =>
  `${stageTag(stageNumber)} ${what}${stageName ? ` — ${stageName}` : ''}`

/** The inbox has a line of its own for the project. */
const bodyFor = ({ projectName }: StagePlace, body: string) => ({
  body,
  ...(projectName && { desktopBody: `${projectName} — ${body}` }),
})

export async function tellCompletion(done: StageCompletion): Promise<void> {
  const prefs: NotificationPref[] = ['stageCompleted']
  // One that was approved had been deployed before.
  if (deploys(done.stageKind) && done.before === 'running') prefs.push('deployments')
  tell({
    pref: prefs,
    ...completionMessage(done),
    inbox: {
      ...openStage(done),
      kind: 'pipeline',
      tone: 'success',
      icon: 'circle-check',
      read: done.approvedBy !== null && done.approvedBy === (await ownMemberId()),
    },
  })
}

export function tellDeployment(started: StagePlace): void {
  if (!deploys(started.stageKind)) return
  const where = started.stageKind === 'deploy_test' ? 'the test environment' : 'production'
  tell({
    pref: 'deployments',
    title: titleFor(started, 'started'),
    ...bodyFor(started, `A deploy to ${where} has started.`),
    inbox: { ...openStage(started), kind: 'pipeline', tone: 'accent', icon: 'bell' },
  })
}

/** Where an AI teammate is on the stage, it says itself that it waits. */
export async function tellAttention(notice: AttentionNotice): Promise<void> {
  if (await isWithTeammate(notice)) return
  const also: NotificationPref[] = deploys(notice.stageKind) ? ['deployments'] : []
  if (notice.kind === 'failed') {
    tell({
      pref: ['stageFailed', ...also],
      title: titleFor(notice, 'failed'),
      ...bodyFor(notice, notice.reason ?? 'Open the stage to see why.'),
      inbox: { ...openStage(notice), kind: 'pipeline', tone: 'danger', icon: 'bell' },
    })
    return
  }
  if (await isReleased(notice)) return
  const mayApprove = (await may('canApproveDocuments')) !== false
  const what = notice.artifactName ?? 'Its result'
  tell({
    pref: [mayApprove ? 'waitingOnYou' : 'stageFailed', ...also],
    title: titleFor(notice, mayApprove ? 'is waiting for your approval' : 'is in review'),
    ...bodyFor(notice, `${what} is ready${mayApprove ? ' for you to look at' : ''}.`),
    inbox: {
      ...openStage(notice),
      kind: mayApprove ? 'waiting_on_you' : 'pipeline',
      tone: 'warning',
      icon: 'scan-search',
      actionLabel: mayApprove ? 'Review' : 'Open',
      ...(mayApprove && { waitsWhile: ['needs_review'] }),
    },
  })
}

/** Whoever has released to production has said so before: the stage is in review for no more than a moment. */
async function isReleased({ stageKind, projectId, stageNumber }: AttentionNotice): Promise<boolean> {
  if (stageKind !== 'deploy_production') return false
  await sleep(RELEASE_MS, undefined, { ref: false })
  const now = await getProject(projectId)
  const stage = now.ok && now.data.stages.find(({ number }) => number === stageNumber)
  return stage !== false && stage?.status !== 'needs_review'
}

/** While their work is handed on by itself, somebody also notes on it what it waits for. */
export async function isWithTeammate(stage: { projectId: string; stageNumber: number }): Promise<boolean> {
  const crew = await crewOverview()
  if (!crew.ok) return false
  const { teammates, assignments } = crew.data
  return (
    isOrchestrated(teammates) &&
    assignments.some(
      ({ projectId, stageNumber, status }) =>
        projectId === stage.projectId && stageNumber === stage.stageNumber && status !== 'done',
    )
  )
}
