/** What the others in the team see of the user: the project, the stage, and what they seem to be doing there. */
import type { ProjectCard, StageStatus } from '../../../../main/session/records'
import type { PresenceReport } from '../../../../main/team/records'

const NOWHERE: PresenceReport = { projectId: null, stageNumber: null, activity: null }

const STAGE_ROUTE = /^\/pipeline\/stage\/(\d+)/
const SCREEN_ACTIVITY: [RegExp, string][] = [
  [/^\/pipeline\/?$/, 'Looking at the pipeline'],
  [/^\/artifacts/, 'Browsing artifacts'],
  [/^\/runs/, 'Going through runs'],
]

/** What to report at this address. On screens that don't belong to a project, the last report still holds. */
export function presenceFor(
  path: string,
  project: { id: string } | null,
  cards: readonly Pick<ProjectCard, 'id' | 'stageStatuses' | 'activity'>[],
  previous: PresenceReport | null,
): PresenceReport {
  const hasFinished = previous !== null && isStageDone(previous, cards)
  const lastReport = hasFinished ? { ...NOWHERE, projectId: previous.projectId } : previous
  if (!project) return lastReport ?? NOWHERE

  const stageNumber = Number(STAGE_ROUTE.exec(path)?.[1])
  if (stageNumber) {
    const card = cards.find(({ id }) => id === project.id)
    const status = card?.stageStatuses[stageNumber - 1]
    // The project's card has details of one stage alone, which may be another one.
    const stageNews = card?.activity?.stageNumber === stageNumber ? card.activity : null
    // An agent that asks has made nothing to review yet.
    const isAsked = status === 'needs_review' && Boolean(stageNews?.waitsFor)
    const activity = stageActivity(isAsked ? undefined : status, stageNews?.artifactName ?? null)
    return { projectId: project.id, stageNumber, activity }
  }

  const activity = SCREEN_ACTIVITY.find(([route]) => route.test(path))?.[1]
  if (!activity) return lastReport ?? NOWHERE
  const lastStage = lastReport?.projectId === project.id ? lastReport.stageNumber : null
  return { projectId: project.id, stageNumber: lastStage, activity }
}

/** A stage that was approved since the user has left its screen: nobody is at work on it any more. */
const isStageDone = (
  { projectId, stageNumber }: PresenceReport,
  cards: readonly Pick<ProjectCard, 'id' | 'stageStatuses'>[],
) =>
  stageNumber !== null && cards.find(({ id }) => id === projectId)?.stageStatuses[stageNumber - 1] === 'done'

function stageActivity(status: StageStatus | undefined, artifactName: string | null): string {
  switch (status) {
    case 'needs_review':
      return `Reviewing ${artifactName || 'the stage output'}`
    case 'running':
    case 'queued':
      return 'Following the agent run'
    case 'failed':
      return 'Looking into the failed run'
    case 'done':
      return 'Going over the approved stage'
    default:
      return 'Getting the stage ready'
  }
}
