// Words the notices that a stage has finished, has failed, waits for the user, or deploys the product.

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

/** A release to production is approved within this time after it is in review. */
const RELEASE_MS = 5000

const deploys = (kind: StageKind | null): boolean => makes(kind, 'deployment')

/** The parts of a notice that open a stage when somebody clicks on it. */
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

/** Whether a notice opens this stage. */
export const isStageTarget = (
  open: InboxTarget,
  { projectId, stage }: { projectId: string; stage: Pick<Stage, 'number'> },
): boolean => open.type === 'stage' && open.projectId === projectId && open.stageNumber === stage.number

const titleFor = ({ stageNumber, stageName }: StagePlace, what: string): string =>
  `${stageTag(stageNumber)} ${what}${stageName ? ` — ${stageName}` : ''}`

/** The notice on the desktop names the project in its text. In the inbox, the project has a line of its own. */
const bodyFor = ({ projectName }: StagePlace, body: string) => ({
  body,
  ...(projectName && { desktopBody: `${projectName} — ${body}` }),
})

export async function tellCompletion(completion: StageCompletion): Promise<void> {
  const prefs: NotificationPref[] = ['stageCompleted']
  // If the stage was in review before, the deployment itself is old news.
  if (deploys(completion.stageKind) && completion.before === 'running') prefs.push('deployments')
  tell({
    pref: prefs,
    ...completionMessage(completion),
    inbox: {
      ...openStage(completion),
      kind: 'pipeline',
      tone: 'success',
      icon: 'circle-check',
      read: completion.approvedBy !== null && completion.approvedBy === (await ownMemberId()),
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

/** Tells that a stage needs a person. While an AI teammate works on it, that one says so itself. */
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
  const result = notice.artifactName ?? 'Its result'
  tell({
    pref: [mayApprove ? 'waitingOnYou' : 'stageFailed', ...also],
    title: titleFor(notice, mayApprove ? 'is waiting for your approval' : 'is in review'),
    ...bodyFor(notice, `${result} is ready${mayApprove ? ' for you to look at' : ''}.`),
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

/** A release to production was confirmed before it began, and is approved by itself. So its stage is in review only for a moment. */
async function isReleased({ stageKind, projectId, stageNumber }: AttentionNotice): Promise<boolean> {
  if (stageKind !== 'deploy_production') return false
  await sleep(RELEASE_MS, undefined, { ref: false })
  const project = await getProject(projectId)
  const stage = project.ok && project.data.stages.find(({ number }) => number === stageNumber)
  return stage !== false && stage?.status !== 'needs_review'
}

/** Whether an AI teammate works on the stage, and an orchestrator sees to it: then the teammate says what the stage waits for. */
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
