// Notices that a stage has newly come to a certain status, from whatever is read of projects and stages. Each such turn is
// given once. Lists of projects tell too little of it: for those, the projects to read again are named.

import { kindOf } from '../../../../common/stage-kinds'
import type { StageObservation } from '../../../session'
import type { ProjectActivity, ProjectCard, Stage, StageKind, StageStatus } from '../../../session/records'

const MAX_KEYS = 500

interface Seen {
  status: StageStatus
  /** What tells this time from an earlier one with the same status: a run, an approval. */
  mark: string | null
  name: string | null
  /** How often the stage has left a status that is watched for. It stands in for a missing mark. */
  epoch: number
}

export interface KnownProject {
  name: string | null
  repository: string | null
  stages: Map<number, Seen>
  stageCount: number | null
  /** What was last heard of each stage. */
  activities: Map<number, ProjectActivity>
}

export interface Turn {
  /** Names the event: the same one is the same everywhere. */
  key: string
  projectId: string
  project: KnownProject
  stage: Stage
  stageName: string | null
  stageKind: StageKind | null
  /** Null: nothing was known of the stage. */
  before: StageStatus | null
}

/** Somebody may have to look at it. */
const FOUND: readonly StageStatus[] = ['needs_review', 'failed']
const WATCHED: readonly StageStatus[] = ['running', ...FOUND, 'done']

const markOf = ({ status, gate, currentRunId }: Stage): string | null =>
  (status === 'done' ? gate?.approvedAt : currentRunId) ?? null

interface TurnOptions {
  maxKeys?: number
  /** Whether this computer isn't done yet with what the stage does. */
  isAtWork?(projectId: string, stageNumber: number): boolean
}

export function watchTurns({ maxKeys = MAX_KEYS, isAtWork = () => false }: TurnOptions = {}) {
  const projects = new Map<string, KnownProject>()
  const announced = new Set<string>()

  const projectOf = (id: string): KnownProject => {
    const known = projects.get(id)
    if (known) return known
    const project = {
      name: null,
      repository: null,
      stageCount: null,
      stages: new Map(),
      activities: new Map(),
    }
    projects.set(id, project)
    return project
  }

  const epochOf = (before: Seen | undefined, status: StageStatus): number =>
    before ? before.epoch + Number(before.status !== status && WATCHED.includes(before.status)) : 0

  function seeStages(projectId: string, stages: readonly Stage[], isApproval: boolean): Turn[] {
    const project = projectOf(projectId)
    return stages.flatMap(stage => {
      const { number, status, device } = stage
      if (!Number.isInteger(number)) return []
      // An agent mends there what was found, or is about to: what it leaves is news.
      if (FOUND.includes(status) && (device || isAtWork(projectId, number))) return []
      const before = project.stages.get(number)
      const mark = markOf(stage)
      const epoch = epochOf(before, status)
      const stageName = stage.name || before?.name || null
      project.stages.set(number, { status, mark, name: stageName, epoch })

      const isAgain =
        before?.status === status && mark !== null && before.mark !== null && before.mark !== mark
      // Straight from its approval it is news, also when nothing was known of it.
      const isNew = (isApproval && status === 'done') || (before && (before.status !== status || isAgain))
      if (!isNew || !WATCHED.includes(status)) return []
      const name = FOUND.includes(status) ? [number, status] : [number]
      const key = [projectId, ...name, mark ?? `#${epoch}`].join(':')
      if (announced.has(key)) return []
      announced.add(key)
      for (const oldest of [...announced].slice(0, -maxKeys)) announced.delete(oldest)
      return [
        {
          key,
          projectId,
          project,
          stage,
          stageName,
          stageKind: kindOf(stage),
          before: before?.status ?? null,
        },
      ]
    })
  }

  /** True: the project has to be read again. What has turned is left as it was, so that the read still sees it. */
  function seeCard(card: ProjectCard): boolean {
    const project = projectOf(card.id)
    if (card.name) project.name = card.name
    if (card.repository) project.repository = card.repository
    project.stageCount = card.stageStatuses.length
    const { activity } = card
    if (activity && Number.isInteger(activity.stageNumber)) {
      project.activities.set(activity.stageNumber!, activity)
    }
    let hasTurned = false
    for (const [index, status] of card.stageStatuses.entries()) {
      const number = index + 1
      const before = project.stages.get(number)
      if (before && before.status !== status && WATCHED.includes(status)) {
        hasTurned = true
        continue
      }
      const name = before?.name ?? ((card.currentStage === number && card.currentStageName) || null)
      project.stages.set(number, { status, mark: before?.mark ?? null, name, epoch: epochOf(before, status) })
    }
    return hasTurned
  }

  function observe(seen: StageObservation): { turns: Turn[]; reread: string[] } {
    const turnsOf = (projectId: string, stages: unknown, isApproval = false) => ({
      turns: Array.isArray(stages) ? seeStages(projectId, stages, isApproval) : [],
      reread: [],
    })
    switch (seen.kind) {
      case 'cards': {
        const cards = Array.isArray(seen.cards) ? seen.cards : []
        const readable = cards.filter(card => card?.id && Array.isArray(card.stageStatuses))
        return { turns: [], reread: [...new Set(readable.filter(seeCard).map(({ id }) => id))] }
      }
      case 'project': {
        const { id, name, facts, stages } = seen.project ?? {}
        if (!id || !Array.isArray(stages)) return { turns: [], reread: [] }
        const project = projectOf(id)
        if (name) project.name = name
        if (facts?.repository) project.repository = facts.repository
        project.stageCount = stages.length
        return turnsOf(id, stages)
      }
      case 'stages':
        return turnsOf(seen.projectId, seen.stages)
      case 'approved':
        return turnsOf(seen.projectId, seen.stage && [seen.stage], true)
    }
  }

  return {
    observe,
    reset() {
      projects.clear()
      announced.clear()
    },
  }
}

/** Where it happened, as every notice has it. */
export const placeOf = ({ key, projectId, project, stage, stageName, stageKind }: Turn) => ({
  key,
  projectId,
  projectName: project.name,
  repository: project.repository,
  stageNumber: stage.number,
  stageName,
  stageKind,
})

export type StagePlace = ReturnType<typeof placeOf>
