// Finds out when a stage comes to a new status, from all that is read of projects and stages. Such an event is called a turn, and each is
// given once. A list of projects says too little about a turn, so for lists it is named which projects have to be read again.

import { kindOf } from '../../../../common/stage-kinds'
import type { StageObservation } from '../../../session'
import type { ProjectActivity, ProjectCard, Stage, StageKind, StageStatus } from '../../../session/records'

const MAX_KEYS = 500

/** What was last known of a stage. */
interface SeenStage {
  status: StageStatus
  /** Tells this status from an earlier one of the same kind: the id of its run, or the time of its approval. */
  mark: string | null
  name: string | null
  /** How often the stage has left a status of WATCHED. It is used where there is no mark. */
  epoch: number
}

export interface KnownProject {
  name: string | null
  repository: string | null
  stages: Map<number, SeenStage>
  stageCount: number | null
  /** The last activity of each stage, by the stages' numbers. */
  activities: Map<number, ProjectActivity>
}

export interface Turn {
  /** Stands for the turn. All computers have the same key for it, unless the stage has no mark: then each counts by itself. */
  key: string
  projectId: string
  project: KnownProject
  stage: Stage
  stageName: string | null
  stageKind: StageKind | null
  /** The status before. Null: the stage wasn't known. */
  before: StageStatus | null
}

/** Statuses in which a person may have to look at the stage. */
const NEEDS_PERSON: readonly StageStatus[] = ['needs_review', 'failed']
/** Statuses that give a turn when a stage comes to them. */
const WATCHED: readonly StageStatus[] = ['running', ...NEEDS_PERSON, 'done']

const markOf = ({ status, gate, currentRunId }: Stage): string | null =>
  (status === 'done' ? gate?.approvedAt : currentRunId) ?? null

interface TurnOptions {
  maxKeys?: number
  /** Whether this computer still works on the stage. */
  isAtWork?(projectId: string, stageNumber: number): boolean
}

function epochOf(before: SeenStage | undefined, status: StageStatus): number {
  if (!before) return 0
  const hasLeftWatched = before.status !== status && WATCHED.includes(before.status)
  return before.epoch + Number(hasLeftWatched)
}

/** Notes how a stage stands now. Answers the turn, or null when its status isn't news. */
function noteStage(
  project: KnownProject,
  projectId: string,
  stage: Stage,
  { isApproval }: { isApproval: boolean },
): Turn | null {
  const { number, status } = stage
  const before = project.stages.get(number)
  const mark = markOf(stage)
  const epoch = epochOf(before, status)
  const stageName = stage.name || before?.name || null
  project.stages.set(number, { status, mark, name: stageName, epoch })

  const isAgain = before?.status === status && mark !== null && before.mark !== null && before.mark !== mark
  const hasTurned = before && (before.status !== status || isAgain)
  // An approval is always news, even of a stage that wasn't known.
  const isNew = (isApproval && status === 'done') || hasTurned
  if (!isNew || !WATCHED.includes(status)) return null

  const nameParts = NEEDS_PERSON.includes(status) ? [number, status] : [number]
  return {
    key: [projectId, ...nameParts, mark ?? `#${epoch}`].join(':'),
    projectId,
    project,
    stage,
    stageName,
    stageKind: kindOf(stage),
    before: before?.status ?? null,
  }
}

/**
 * Notes what a list says of a project. Answers whether the project has to be read again. Stages that have turned keep their earlier status
 * here, so that reading the project still finds the turn.
 */
function noteCard(project: KnownProject, card: ProjectCard): boolean {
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

export function watchTurns({ maxKeys = MAX_KEYS, isAtWork = () => false }: TurnOptions = {}) {
  const projects = new Map<string, KnownProject>()
  /** Keys of the turns that were given. */
  const announced = new Set<string>()

  const projectOf = (id: string): KnownProject => {
    const knownProject = projects.get(id)
    if (knownProject) return knownProject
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

  function seeStages(projectId: string, stages: readonly Stage[], isApproval: boolean): Turn[] {
    const project = projectOf(projectId)
    return stages.flatMap(stage => {
      const { number, status, device } = stage
      if (!Number.isInteger(number)) return []
      // While an agent still mends what was found, this isn't the end of it: the status afterwards is what counts.
      if (NEEDS_PERSON.includes(status) && (device || isAtWork(projectId, number))) return []

      const turn = noteStage(project, projectId, stage, { isApproval })
      if (!turn || announced.has(turn.key)) return []
      announced.add(turn.key)
      for (const oldest of [...announced].slice(0, -maxKeys)) announced.delete(oldest)
      return [turn]
    })
  }

  const seeCard = (card: ProjectCard): boolean => noteCard(projectOf(card.id), card)

  function observe(observation: StageObservation): { turns: Turn[]; reread: string[] } {
    const turnsOf = (projectId: string, stages: unknown, { isApproval = false } = {}) => ({
      turns: Array.isArray(stages) ? seeStages(projectId, stages, isApproval) : [],
      reread: [],
    })
    switch (observation.kind) {
      case 'cards': {
        const cards = Array.isArray(observation.cards) ? observation.cards : []
        const readable = cards.filter(card => card?.id && Array.isArray(card.stageStatuses))
        return { turns: [], reread: [...new Set(readable.filter(seeCard).map(({ id }) => id))] }
      }
      case 'project': {
        const { id, name, facts, stages } = observation.project ?? {}
        if (!id || !Array.isArray(stages)) return { turns: [], reread: [] }
        const project = projectOf(id)
        if (name) project.name = name
        if (facts?.repository) project.repository = facts.repository
        project.stageCount = stages.length
        return turnsOf(id, stages)
      }
      case 'stages':
        return turnsOf(observation.projectId, observation.stages)
      case 'approved':
        return turnsOf(observation.projectId, observation.stage && [observation.stage], { isApproval: true })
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

/** The stage of a turn, as every notice names it. */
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
