// A person tells a teammate to approve. That opens a question, and only a click on it approves: just what the question names.

import { fail, ok, type Result } from '../../core/result'
import { askPerson } from '../../core/window'
import { driverOf, viewStage } from '../../pipeline'
import { getArtifacts, getProject, kindOf } from '../../session'
import type { StageKind } from '../../session/records'
import { pad2 } from '../../stages/common/record'
import { clip } from '../notices'
import type { Teammate } from '../records'
import type { TalkAssignment } from './briefing'

const LONGEST_NAME = 80

type OfStage = Pick<TalkAssignment, 'projectId' | 'stageNumber'>

/** Stands for what can be approved now; null: nothing. */
export async function approvableNow({ projectId, stageNumber }: OfStage): Promise<string | null> {
  const project = await getProject(projectId)
  const stage = project.ok ? project.data.stages.find(({ number }) => number === stageNumber) : null
  const kind = stage && kindOf(stage)
  return (kind && (await viewStage(kind, projectId))?.approves?.mark) ?? null
}

/**
 * `asked`: what could be approved when the person said so. Minutes have passed since then, and what the teammate or a
 * colleague has written in them, nobody has read.
 */
export async function recordHumanApproval(
  { projectId, stageNumber }: OfStage,
  teammate: Pick<Teammate, 'name'>,
  asked: string | null,
  signal?: AbortSignal,
): Promise<Result<{ done: true }>> {
  const project = await getProject(projectId)
  if (!project.ok) return project
  const stage = project.data.stages.find(({ number }) => number === stageNumber)
  const kind = stage && kindOf(stage)
  if (!stage || !kind) return fail('not_found', 'This project has no such stage.')
  if (kind === 'deploy_production')
    return fail('open_stage', 'A production release is confirmed on its own screen.')
  const approveShown = driverOf(kind)?.approveShown
  const view = await viewStage(kind, projectId)
  const number = pad2(stageNumber)
  if (!approveShown || !view?.approves)
    return fail('invalid_state', `There is nothing to approve at stage ${number} right now.`)

  const { what, mark } = view.approves
  if (mark !== asked)
    return fail('conflict', `${clip(what)} changed since you said so. Look at it, then approve.`)
  // Read behind the mark: a version that is newer than the mark is refused, and never approved under an older one's name.
  const documents = await versionsAt(projectId, stageNumber, what)
  const [stageName, projectName, name] = [stage.name, project.data.name, teammate.name].map(text =>
    clip(text, LONGEST_NAME),
  )
  const answer = await askPerson({
    title: `Approve ${stageName} of “${projectName}”?`,
    detail: `Stage ${number} · ${stageName}: ${clip(what)}${documents}. The pipeline will treat this as your approval.${followsOf(kind)}\n\n${name} is asking because of what you wrote in Talk. Nothing happens unless you confirm.`,
    yes: 'Approve',
    no: 'Deny',
    signal,
  })
  if (answer !== 'yes')
    return fail(
      'denied_by_user',
      answer === 'no' ? 'You didn’t confirm it.' : 'You didn’t confirm it in time.',
    )
  const phase = 'current' in view && typeof view.current === 'number' ? { phase: view.current } : {}
  const approved = await approveShown(projectId, mark, { note: 'Approved in Talk.', ...phase })
  return approved.ok ? ok({ done: true }) : approved
}

/** On its screen the user sees that, and may decide otherwise. */
const followsOf = (kind: StageKind): string =>
  kind === 'implementation' ? ' Its code is merged, and the next phase begins if there is one.' : ''

const MOST_NAMED = 6

/** " (PRODUCT.md v3, DESIGN.md v1)", as far as that isn't said already. */
async function versionsAt(projectId: string, stageNumber: number, said: string): Promise<string> {
  const listed = await getArtifacts(projectId)
  if (!listed.ok) return ''
  const names = listed.data
    .filter(artifact => artifact.stageNumber === stageNumber && artifact.approval !== 'superseded')
    .map(({ fileName, currentVersion }) => `${clip(fileName, LONGEST_NAME)} v${currentVersion}`)
    .filter(name => !said.includes(name))
  if (!names.length) return ''
  const more = names.length > MOST_NAMED ? ` and ${names.length - MOST_NAMED} more` : ''
  return ` (${names.slice(0, MOST_NAMED).join(', ')}${more})`
}
