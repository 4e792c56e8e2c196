/** What a row of the projects list says: where the project stands, what happened last and what to do about it. */
import type { ProjectActivity, ProjectCard, StageStatus } from '../../../main/session/records'
import { counted, pad2 } from '../../ui/format/numbers'
import { endOf, stagePath } from '../../ui/format/stages'
import { formatDate, relativeTime } from '../../ui/format/time'
import type { ButtonProps } from '../../ui/kit'

export interface CardView {
  stageLabel: string
  status: StageStatus
  line: string
  lineTone: 'normal' | 'danger'
  detail: string
  action: { label: string; variant: ButtonProps['variant']; to: string }
}

interface ToolCount {
  connected: number
  total: number
}

/** Users who may not approve read that somebody else has to. */
export function cardView(
  card: ProjectCard,
  tools: ToolCount | null,
  canApprove = true,
  now = Date.now(),
): CardView {
  const { activity, stageStatuses } = card
  const total = card.stageCount || stageStatuses.length
  const number = activity?.stageNumber ?? card.action?.stageNumber ?? card.currentStage
  const currentName = number === card.currentStage ? card.currentStageName : null
  const name = activity?.stageName ?? currentName ?? `Stage ${number}`
  const when = relativeTime(activity?.at ?? card.lastActivity, now)
  const stageLabel = `${pad2(number)} · ${name}`
  const kind = activity?.stageNumber === number ? activity.stageKind : null
  const stage = stagePath({ number, kind })
  const open = { label: 'Open', variant: 'ghost', to: '/pipeline' } as const

  switch (card.state) {
    case 'in_production':
      if (endOf({ kind }) === 'Done') {
        return {
          stageLabel,
          status: 'done',
          line: `Done · ${when}`,
          lineTone: 'normal',
          detail: counted(total, 'stage'),
          action: open,
        }
      }
      return {
        stageLabel: `${pad2(total)} · In production`,
        status: 'done',
        line: `Deployed${activity?.version ? ` ${activity.version}` : ''} · ${formatDate(activity?.at ?? card.lastActivity)}`,
        lineTone: 'normal',
        detail: activity?.url ? hostOf(activity.url) : 'Production URL not recorded',
        action: open,
      }
    case 'failed':
      return {
        stageLabel,
        status: 'failed',
        line: `${failure(activity)} · ${when}`,
        lineTone: 'danger',
        detail: 'Needs attention',
        action: { label: `Open stage ${pad2(number)}`, variant: 'secondary', to: stage },
      }
    case 'waiting_approval':
      return {
        stageLabel,
        status: 'needs_review',
        line: `${waitsWords(activity, canApprove)} · ${when}`,
        lineTone: 'normal',
        detail: activity?.openComments ? counted(activity.openComments, 'open comment') : 'No open comments',
        action:
          activity?.waitsFor && !canApprove
            ? open
            : { label: wayOn(activity, number), variant: 'primary', to: stage },
      }
    default:
      return {
        stageLabel,
        status: stageStatuses[number - 1] ?? 'not_started',
        line: `${progress(activity)} · ${when}`,
        lineTone: 'normal',
        detail: tools ? `${tools.connected}/${tools.total} tools healthy` : counted(total, 'stage'),
        action: open,
      }
  }
}

function waitsWords(activity: ProjectActivity | null, canApprove: boolean): string {
  const { artifactName, waitsFor } = activity ?? {}
  if (!waitsFor) {
    return `${artifactName || 'The output'} waiting for ${canApprove ? 'your' : 'a builder’s'} approval`
  }
  return canApprove
    ? `Waits for ${waitsFor.charAt(0).toLowerCase()}${waitsFor.slice(1)}`
    : 'Waits for a builder'
}

/** Answers are no review. */
const wayOn = (activity: ProjectActivity | null, number: number) =>
  activity?.waitsFor
    ? `Open stage ${pad2(number)}`
    : `Review ${activity?.artifactName || `stage ${pad2(number)}`}`

const failure = (activity: ProjectActivity | null) =>
  activity?.reason || (activity?.runNumber ? `Run #${activity.runNumber} failed` : 'The stage failed')

function progress(activity: ProjectActivity | null): string {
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

/** With its port, if it has one; a text that is no address stays as it is. */
export const hostOf = (address: string) => (URL.canParse(address) && new URL(address).host) || address

export function matchProjects(cards: ProjectCard[], search: string): ProjectCard[] {
  const query = search.trim().toLowerCase()
  if (!query) return cards
  return cards.filter(({ name, repository, description }) =>
    [name, repository, description ?? ''].some(text => text.toLowerCase().includes(query)),
  )
}
