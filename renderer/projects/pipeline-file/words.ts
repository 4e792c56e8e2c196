/** The texts about a repository's pipeline file, in a project and where one is made from the repository. */
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { PipelineFileState, RepositoryPipelineFile } from '../../../main/pipeline/pipeline-file/records'
import type { ChangePlan, FileIssue, Project } from '../../../main/session/records'
import { NEEDS_CONNECTION } from '../../ui/data/connectivity'
import { counted } from '../../ui/format/numbers'
import { restartNumbers, stageCounts, stageRange, visibleChanges } from '../changes/words'

export const FROM_REPOSITORY_TITLE = `From the repository (${PIPELINE_FILE_PATH})`

/** ".vask/pipeline.yaml on main" */
const fileLocation = ({ base }: Pick<PipelineFileState, 'base'>) =>
  PIPELINE_FILE_PATH + (base ? ` on ${base}` : '')

export interface FileNotice {
  kind: 'file_changed' | 'conflict' | 'invalid'
  title: string
  description: string
}

/** Tells the user what they have to decide about the file. Null when there is nothing to decide. */
export function fileNotice(state: PipelineFileState | null): FileNotice | null {
  if (!state || state.unsupported) return null
  const file = fileLocation(state)
  switch (state.status) {
    case 'file_changed':
      if (!state.synced) {
        return {
          kind: state.status,
          title: 'Pipeline file in the repository',
          description: `The repository has its own pipeline in ${file}. Review it before Plovin applies it to this project.`,
        }
      }
      return {
        kind: state.status,
        title: 'Pipeline file changed',
        description: `Someone edited ${file}. Review the changes before Plovin applies them to this project.`,
      }
    case 'conflict':
      return {
        kind: state.status,
        title: 'Pipeline changed in both places',
        description: `The pipeline changed in Plovin and in ${file} since they last matched. Apply the file to use it here, or keep Plovin’s pipeline and overwrite the file.`,
      }
    case 'invalid':
      return {
        kind: state.status,
        title: 'Pipeline file has problems',
        description: `Plovin can’t read ${file}. Fix it in the repository, or overwrite it with Plovin’s pipeline.`,
      }
    default:
      return null
  }
}

const issueLine = ({ field, line, issue }: FileIssue) =>
  line == null ? `${field}: ${issue}` : `${field} (line ${line}): ${issue}`

const MOST_ISSUES = 3

export const shownIssues = (issues: readonly FileIssue[]) => ({
  lines: issues.slice(0, MOST_ISSUES).map(issueLine),
  more: Math.max(0, issues.length - MOST_ISSUES),
})

/** "2 stages change; 03–06 would start over." */
export function planLine(plan: ChangePlan): string {
  const change = changeWords(plan)
  return plan.restarts.length ? `${change}; ${stageRange(plan.restarts)} would start over.` : `${change}.`
}

function changeWords(plan: ChangePlan): string {
  const changeCount = visibleChanges(plan).length
  if (changeCount) return counted(changeCount, 'stage changes', 'stages change')
  return plan.changes.length ? 'The stages move' : 'The stages stay as they are'
}

/** Whether the project follows the repository's file in place of a template. */
export const fromFile = ({ templateId, pipelineFile }: Project) =>
  !templateId && pipelineFile?.source === 'repository'

/** With these, there is a file in the repository. */
const PRESENT: ReadonlySet<PipelineFileState['status']> = new Set([
  'in_sync',
  'project_changed',
  'file_changed',
  'conflict',
  'invalid',
])

/** Whether the pipeline is also kept as a file in the repository. */
export const isVersioned = (project: Project, state: PipelineFileState | null) =>
  !state?.unsupported && (project.pipelineFile !== null || PRESENT.has(state?.status ?? null))

export const versionedTitle = (state: PipelineFileState | null) =>
  `The pipeline is versioned in the repository, in ${fileLocation(state ?? { base: null })}. Plovin keeps the file in sync and shows edits made to it before applying them.`

// ── Applying the file ────────────────────────────────────────────────────────────────────────────────────────────

/** "Standard MVP v4 → .vask/pipeline.yaml" */
export function fileStep(plan: ChangePlan, project: Project): string {
  return `${currentPipeline(plan, project)} → ${PIPELINE_FILE_PATH}`
}

function currentPipeline(plan: ChangePlan, project: Project): string {
  if (fromFile(project)) return 'Current pipeline'
  const name = plan.previousTemplate?.name ?? project.templateName
  const version = plan.previousTemplate?.version ?? plan.fromVersion ?? project.templateVersion
  const label = name || 'Current pipeline'
  return version ? `${label} v${version}` : label
}

export const reviewSubtitle = (plan: ChangePlan, project: Project, base: string | null) =>
  [fileStep(plan, project), stageCounts(plan), base && `on ${base}`].filter(Boolean).join(' · ')

export const applyLabel = (plan: ChangePlan) =>
  plan.restarts.length ? `Apply and restart ${restartNumbers(plan)}` : 'Apply pipeline file'

export function applyDisabledReason(
  online: boolean,
  plan: ChangePlan | null,
  busy: boolean,
): string | undefined {
  if (!online) return NEEDS_CONNECTION
  if (busy) return 'Working…'
  return plan ? plan.blocked[0]?.reason : 'Review the changes first'
}

/** Says that the project stops following its template when the file is applied. Null when it follows none. */
export function detachNote({ templateId, templateName }: Project): string | null {
  if (!templateId) return null
  return `The project stops following ${templateName || 'its template'}: from now on its pipeline is ${PIPELINE_FILE_PATH}. “Change pipeline” moves it to a template again.`
}

// ── Before there is a project ────────────────────────────────────────────────────────────────────────────────────

type ValidFile = Extract<RepositoryPipelineFile, { status: 'valid' }>

export const repositoryFileSummary = ({ name, kind, stageCount }: ValidFile) =>
  `${name} · ${kind === 'loop' ? 'Loop' : 'Linear'} · ${counted(stageCount, 'stage')}`

/** Says which template a project gets when the repository's file can't be used. */
export function fallbackNote(templateName: string | null): string {
  const template = templateName ? `the ${templateName} template` : 'the workspace’s default template'
  return `The project uses ${template}. Fix the file and Plovin shows it as a change to review.`
}
