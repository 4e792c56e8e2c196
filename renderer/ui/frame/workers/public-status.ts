/**
 * What the status file, which the maker's other applications read, says of the work in this workspace. All its sentences are in
 * Portuguese.
 */
import type { EcosystemPatch } from '../../../../main/core/ecosystem/status'
import type { ProjectCard } from '../../../../main/session/records'
import { recentRuns, weekHighlight } from '../../data'
import { pad2 } from '../../format'

type Card = Pick<ProjectCard, 'stageStatuses' | 'currentStage' | 'currentStageName' | 'activity'>

interface Work {
  projects: readonly Card[]
  unread: number
  /** Support staff is signed in: the file shows nothing of the projects. */
  maintenance: boolean
}

export function publicStatus({ projects, unread, maintenance }: Work): EcosystemPatch {
  const running = projects.flatMap(runningStages)
  const status = running.length ? 'busy' : 'running'
  if (maintenance) {
    return { maintenance, status, message: null, recent: [], highlight: null, notifications: 0 }
  }
  return {
    status,
    message: busyText(running),
    notifications: unread,
    highlight: weekHighlight(),
    recent: [...recentRuns()],
  }
}

interface RunningStage {
  number: number
  name: string | null
}

const runningStages = (card: Card): RunningStage[] =>
  card.stageStatuses.flatMap((status, index) =>
    status === 'running' || status === 'queued' ? { number: index + 1, name: nameOf(card, index + 1) } : [],
  )

function nameOf({ currentStage, currentStageName, activity }: Card, number: number) {
  if (currentStage === number) return currentStageName || activity?.stageName || null
  return activity?.stageNumber === number ? activity.stageName : null
}

function busyText([first, ...others]: RunningStage[]): string | null {
  if (!first) return null
  if (others.length) return `${others.length + 1} execuções em andamento`
  return [`Executando o estágio ${pad2(first.number)}`, first.name].filter(Boolean).join(' · ')
}
