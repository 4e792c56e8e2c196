/** What a row of the projects list says: where the project stands, what happened last and what to do about it. */
import type { ProjectActivity, ProjectCard } from '../../../main/session/records'
import { counted, pad2 } from '../../ui/format/numbers'
import { endOf, stagePath } from '../../ui/format/stages'
import { formatDate, relativeTime } from '../../ui/format/time'
import type { ButtonProps, StageStanding } from '../../ui/kit'

export interface CardView {
  /** "04 · Screen flow" */
  stageLabel: string
  status: StageStanding
  /** What happened last, and when: "Run #12 in progress · 4 min ago" */
  line: string
  lineTone: 'normal' | 'danger'
  /** Smaller, below the line. */
  detail: string
  action: { label: string; variant: ButtonProps['variant']; to: string }
}

interface ToolCount {
  connected: number
  total: number
}

/** Users who may not approve read that somebody else has to. `tools` is null until the integrations are loaded. */
export function cardView(
  card: ProjectCard,
  tools: ToolCount | null,
  canApprove = true,
  now = Date.now(),
): CardView {
  const { activity, stageStatuses } = card
  const stageCount = card.stageCount || stageStatuses.length

  const number = activity?.stageNumber ?? card.action?.stageNumber ?? card.currentStage
  const currentName = number === card.currentStage ? card.currentStageName : null
  const name = activity?.stageName ?? currentName ?? `Stage ${number}`
  const stageLabel = `${pad2(number)} · ${name}`
  const kind = activity?.stageNumber === number ? activity.stageKind : null

  const activeAt = activity?.at ?? card.lastActivity
  const when = relativeTime(activeAt, now)
  const stageAddress = stagePath({ number, kind })
  const openPipeline = { label: 'Open', variant: 'ghost', to: '/pipeline' } as const

  switch (card.state) {
    case 'in_production':
      // All finished projects are in this state, but some pipelines end before anything is deployed to production.
      if (endOf({ kind }) === 'Done') {
        return {
          stageLabel,
          status: 'done',
          line: `Done · ${when}`,
          lineTone: 'normal',
          detail: counted(stageCount, 'stage'),
          action: openPipeline,
        }
      }
      return {
        stageLabel: `${pad2(stageCount)} · In production`,
        status: 'done',
        line: `${deployedWords(activity)} · ${formatDate(activeAt)}`,
        lineTone: 'normal',
        detail: activity?.url ? hostOf(activity.url) : 'Production URL not recorded',
        action: openPipeline,
      }
    case 'failed':
      if (activity?.halt === 'interrupted') {
        return {
          stageLabel,
          status: 'interrupted',
          line: `${interruptionWords(activity)} · ${when}`,
          lineTone: 'normal',
          detail: 'Can go on from there',
          action: { label: `Open stage ${pad2(number)}`, variant: 'primary', to: stageAddress },
        }
      }
      return {
        stageLabel,
        status: 'failed',
        line: `${failureWords(activity)} · ${when}`,
        lineTone: 'danger',
        detail: 'Needs attention',
        action: { label: `Open stage ${pad2(number)}`, variant: 'secondary', to: stageAddress },
      }
    case 'waiting_approval':
      return {
        stageLabel,
        status: 'needs_review',
        line: `${waitingWords(activity, canApprove)} · ${when}`,
        lineTone: 'normal',
        detail: activity?.openComments ? counted(activity.openComments, 'open comment') : 'No open comments',
        action:
          activity?.waitsFor && !canApprove
            ? openPipeline
            : { label: nextStepLabel(activity, number), variant: 'primary', to: stageAddress },
      }
    default:
      return {
        stageLabel,
        status: stageStatuses[number - 1] ?? 'not_started',
        line: `${progressWords(activity)} · ${when}`,
        lineTone: 'normal',
        detail: tools ? `${tools.connected}/${tools.total} tools healthy` : counted(stageCount, 'stage'),
        action: openPipeline,
      }
  }
}

const deployedWords = (activity: ProjectActivity | null) =>
  activity?.version ? `Deployed ${activity.version}` : 'Deployed'

function waitingWords(activity: ProjectActivity | null, canApprove: boolean): string {
  const { artifactName, waitsFor } = activity ?? {}
  if (!waitsFor) {
    return `${artifactName || 'The output'} waiting for ${canApprove ? 'your' : 'a builder’s'} approval`
  }
  if (!canApprove) return 'Waits for a builder'
  return `Waits for ${waitsFor.charAt(0).toLowerCase()}${waitsFor.slice(1)}`
}

/** A stage that waits for something else than a review, such as answers to its questions, is only opened. */
function nextStepLabel(activity: ProjectActivity | null, number: number): string {
  if (activity?.waitsFor) return `Open stage ${pad2(number)}`
  return `Review ${activity?.artifactName || `stage ${pad2(number)}`}`
}

const failureWords = (activity: ProjectActivity | null) =>
  activity?.reason || (activity?.runNumber ? `Run #${activity.runNumber} failed` : 'The stage failed')

const interruptionWords = ({ runNumber }: ProjectActivity) =>
  runNumber ? `Run #${runNumber} was interrupted` : 'The stage was interrupted'

function progressWords(activity: ProjectActivity | null): string {
  const run = activity?.runNumber && `Run #${activity.runNumber}`
  switch (run && activity.runStatus) {
    case 'running':
    case 'needs_review':
      return `${run} in progress`
    case 'queued':
      return `${run} queued`
    case 'canceled':
      return activity?.reason || `${run} canceled`
    default:
      return 'Waiting to start'
  }
}

/** The stages of a project for its line of segments. Of one stage, its card also tells that it was cut off. */
export const segmentsOf = ({ stageStatuses, activity }: ProjectCard): StageStanding[] =>
  stageStatuses.map((status, index) =>
    activity?.halt === 'interrupted' && activity.stageNumber === index + 1 && status === 'failed'
      ? 'interrupted'
      : status,
  )

/** "example.com:8080" for "https://example.com:8080/start". A text that is no address stays as it is. */
export const hostOf = (address: string) => (URL.canParse(address) && new URL(address).host) || address

export function matchProjects(cards: ProjectCard[], search: string): ProjectCard[] {
  const query = search.trim().toLowerCase()
  if (!query) return cards
  return cards.filter(({ name, repository, description }) =>
    [name, repository, description ?? ''].some(text => text.toLowerCase().includes(query)),
  )
}
