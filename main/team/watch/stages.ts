// Follows the stages of all projects, and tells the user when one comes to another status. It uses all that other parts of the application
// read of them, and lists the projects itself only when nobody else has done that for a while.

import { peekAll } from '../../pipeline'
import {
  activeWorkspaceId,
  getProject,
  inWorkspace,
  listProjects,
  observeStages,
  onSessionChange,
  type StageObservation,
} from '../../session'
import type { ProjectCard, StageStatus } from '../../session/records'
import { settleStages, settleWaits } from '../notices'
import { attentionOf, completionOf, placeOf, watchTurns } from '../notices/detectors'
import { teamOverview } from '../people'
import { isOnline, repeatLook } from './beat'
import { WATCH_FIRST_MS, WATCH_IDLE_MS, WATCH_REVIEW_MS, watchDelay } from './pace'
import { postsOf, slackQueue } from './slack'
import { isStageTarget, tellAttention, tellCompletion, tellDeployment } from './stage-notices'

/** The last list of projects, and when it was read. */
let lastList: { cards: ProjectCard[]; at: number } | null = null

interface KnownProject {
  card: ProjectCard
  workspaceId: string | null
}

/** All projects that were listed, by their ids. Those of workspaces that the user has left stay, since their agents work on. */
const projects = new Map<string, KnownProject>()

export const knownProjects = (): Iterable<KnownProject> => projects.values()

/** Ids of the projects that are being read again. */
const rereading = new Set<string>()

/** Reads a project again. The answer is followed like everything else that is read. */
export function reread(projectId: string): void {
  if (rereading.has(projectId)) return
  rereading.add(projectId)
  void getProject(projectId).finally(() => rereading.delete(projectId))
}

/** The last answer of `hasColleagues`, and the workspace that it was about. */
let colleagues: { isShared: boolean; workspaceId: string | null; at: number } | null = null

/** Whether the workspace has other members. That changes seldom, so the answer is kept for a while. */
async function hasColleagues(): Promise<boolean> {
  const workspaceId = activeWorkspaceId()
  if (colleagues?.workspaceId === workspaceId && Date.now() - colleagues.at < WATCH_IDLE_MS) {
    return colleagues.isShared
  }
  const team = await teamOverview()
  colleagues = { isShared: team.ok && team.data.members.length > 1, workspaceId, at: Date.now() }
  return colleagues.isShared
}

let turnListener = () => {}

/** Takes the one listener that hears when a stage was approved here, or has begun to wait for a person anywhere. */
export function onStageTurn(listener: () => void): void {
  turnListener = listener
}

export function watchStages() {
  const detector = watchTurns({
    isAtWork: (projectId, stageNumber) =>
      peekAll(projectId).some(({ stage, working }) => working && stage.number === stageNumber),
  })
  const slackPosts = slackQueue()

  function observe(observation: StageObservation): void {
    if (observation.kind === 'cards') {
      lastList = { cards: observation.cards, at: Date.now() }
      const workspaceId = activeWorkspaceId()
      for (const card of observation.cards) projects.set(card.id, { card, workspaceId })
      settleStages(observation.cards, workspaceId)
    }
    // After an approval the wait is over at once. The next list of projects may come much later.
    if (observation.kind === 'approved' && observation.stage?.status === 'done') {
      settleWaits(({ open }) => isStageTarget(open, observation))
    }

    // A turn is a stage that has come to a new status. A list doesn't say enough of it, so then the project is read again.
    const { turns, reread: outdatedProjectIds } = detector.observe(observation)
    const turnedTo = (...statuses: StageStatus[]) =>
      turns.filter(({ stage }) => statuses.includes(stage.status))
    const completions = turnedTo('done').map(completionOf)
    const attentionNotices = turnedTo('needs_review', 'failed').map(attentionOf)

    if (observation.kind === 'approved' || attentionNotices.length) turnListener()
    for (const completion of completions) void tellCompletion(completion)
    for (const turn of turnedTo('running')) tellDeployment(placeOf(turn))
    for (const notice of attentionNotices) void tellAttention(notice)
    slackPosts.add(postsOf(attentionNotices, completions))
    for (const id of outdatedProjectIds) reread(id)
  }

  // Everything that follows belongs to the workspace of this moment, even if the user leaves it meanwhile.
  observeStages(seen => inWorkspace(activeWorkspaceId(), () => observe(seen)))

  // Lists the projects when the last list is too old. Each look answers in how many milliseconds the next one is due.
  const listing = repeatLook(WATCH_FIRST_MS, async () => {
    if (!isOnline()) return Math.min(watchDelay(lastList?.cards ?? null), WATCH_REVIEW_MS)
    const isShared = await hasColleagues()
    const longestAge = watchDelay(lastList?.cards ?? null, isShared)
    const age = lastList ? Date.now() - lastList.at : Number.POSITIVE_INFINITY
    if (age < longestAge) return longestAge - age
    // `observe` gets the answer, too, and notes it as the last list.
    const projectList = await listProjects()
    return projectList.ok ? watchDelay(projectList.data, isShared) : WATCH_REVIEW_MS
  })

  onSessionChange(() => {
    detector.reset()
    lastList = null
    projects.clear()
    listing.in(WATCH_FIRST_MS)
  })
  return { idle: slackPosts.idle }
}
