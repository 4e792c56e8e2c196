// Writes what a teammate is told about its work before it answers: how the stage stands, and what its document says.

import { uncapitalized } from '../../../common/texts'
import { askedAt } from '../../../common/whose-turn'
import { getArtifactContent, getRun } from '../../session'
import type { Artifact, Project } from '../../session/records'
import { pad2 } from '../../stages/common/record'
import type {
  AgenticTeamOverview,
  Assignment,
  AssignmentStatus,
  Teammate,
  TeammateAssignment,
} from '../records'

/** So many characters of the stage's first document are told. */
const ARTIFACT_CHARS = 1500

/** The work that a teammate talks about. */
export interface TalkAssignment extends Omit<TeammateAssignment, 'text'> {
  title: string
  status?: AssignmentStatus
  waitingReason?: string | null
}

/** The teammate's present work, from its card or from the list of all assignments. Null: it has none. */
export function liveAssignment(
  { id, assignment }: Pick<Teammate, 'id' | 'assignment'>,
  { assignments }: Pick<AgenticTeamOverview, 'assignments'>,
): TalkAssignment | null {
  if (assignment) return { ...assignment, title: assignment.text }
  const listed = assignments.find(({ teammateId, status }) => teammateId === id && status !== 'done')
  return listed ? { ...listed, pairedWith: listed.pairedMemberName } : null
}

/** What was just read of the project. Null: it couldn't be read. */
interface TalkProject {
  project: Project | null
  /** All documents of the project, in the service's order. */
  artifacts: Artifact[]
}

const whoIs = ({ name, roleTitle }: Pick<Teammate, 'name' | 'roleTitle'>) => `You are ${name} (${roleTitle}).`

/** What an orchestrator is told. It has no stage of its own, and looks after the others' work. */
export function teamBriefing(
  teammate: Pick<Teammate, 'name' | 'roleTitle'>,
  assignments: readonly Assignment[],
): string {
  const open = assignments.filter(({ status }) => status !== 'done')
  return [
    `${whoIs(teammate)} You see to it that the team’s work goes on, and own no stage yourself.`,
    'This briefing is authoritative: an empty folder doesn’t mean that there is no work.',
    open.length ? 'The team’s work now:' : 'Nobody on the team has an assignment now.',
    ...open.map(({ teammateName, projectName, stageNumber, stageName, status, waitingReason }) => {
      const state = [status, waitingReason].filter(Boolean).join(': ')
      return `- ${teammateName}: ${projectName}, ${pad2(stageNumber)} · ${stageName} (${state})`
    }),
  ].join('\n')
}

/** What a teammate is told who works on a stage, or has no work at all. */
export async function assignmentBriefing(
  { name, roleTitle, status }: Pick<Teammate, 'name' | 'roleTitle' | 'status'>,
  assignment: TalkAssignment | null,
  { project, artifacts }: TalkProject,
): Promise<string> {
  const who = whoIs({ name, roleTitle })
  if (!assignment) {
    return `${who} You have no active assignment.\nSay so plainly. Don’t invent a pipeline status from an empty working folder.`
  }

  const { title, projectId, projectName, stageNumber, stageName, pairedWith, waitingReason } = assignment
  const stage = project?.stages.find(({ number }) => number === stageNumber)
  const reasons = stage?.gate.reasons ?? []
  const question = stage && askedAt(stage)
  const waits = question ? ` (waits for ${uncapitalized(question)})` : ''
  const lines = [
    `${who} You HAVE an active assignment.`,
    'This briefing is authoritative: an empty folder, a missing checkout or missing files don’t mean that there is no work.',
    `Assignment: ${title || 'Untitled'}`,
    `Your status: ${status}`,
    `Project: ${projectName || projectId}`,
    `Stage: ${[pad2(stageNumber), stageName].filter(Boolean).join(' · ')}`,
    assignment.status && `Board: ${assignment.status}`,
    pairedWith && `Paired with: ${pairedWith}`,
    waitingReason && `Waiting because: ${waitingReason}`,
    project && `Project state: ${project.state}${project.paused ? ' (paused)' : ''}`,
    stage && `Stage status: ${stage.status}${waits}`,
    reasons.length > 0 && `Gate: ${reasons.join('; ')}`,
    ...(await runLines(assignment.runId)),
    ...(await artifactLines(artifacts.filter(artifact => artifact.stageNumber === stageNumber))),
  ]
  return lines.filter(Boolean).join('\n')
}

async function runLines(runId: string | null): Promise<string[]> {
  const read = runId ? await getRun(runId) : null
  if (!read?.ok) return []
  const { number, status, holdReasons, error } = read.data
  return [
    `Run ${number}: ${status}`,
    holdReasons?.length ? `Hold: ${holdReasons.join('; ')}` : '',
    error?.message ? `Run error: ${error.message}` : '',
  ]
}

async function artifactLines(artifacts: Artifact[]): Promise<string[]> {
  const [first] = artifacts
  if (!first) return []
  const names = artifacts.map(
    ({ fileName, currentVersion, approval }) => `${fileName} v${currentVersion} (${approval})`,
  )
  const listed = `Artifacts: ${names.join('; ')}`
  const read = first.contentType.startsWith('text/') ? await getArtifactContent(first.id) : null
  const text = read?.ok ? read.data.trim() : ''
  if (!text) return [listed]
  const more = text.length > ARTIFACT_CHARS ? '\n…' : ''
  return [listed, `Current ${first.fileName}:\n${text.slice(0, ARTIFACT_CHARS)}${more}`]
}
