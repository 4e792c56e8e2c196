/** The dialog in which the user assigns a stage of a project to an AI teammate. */
import { ListPlus } from 'lucide-react'
import { useState } from 'react'
import { LONGEST } from '../../common/limits'
import { ownsStage } from '../../common/stage-kinds'
import type { Project } from '../../main/session/records'
import type { AssignmentInput, Teammate } from '../../main/team/records'
import { useAction, useApi, useProject } from '../ui/data'
import { stageLabel } from '../ui/format'
import { Dialog, Field, FormButtons, InlineAlert, Input, Select } from '../ui/kit'
import styles from './agentic-team.module.css'
import { orchestratorOf } from './words'

/**
 * `teammates` must be loaded before the dialog mounts, and includes the paused ones, which
 * `whenItBegins` needs to find a paused orchestrator.
 */
interface AssignWorkDialogProps {
  teammates: Teammate[]
  preselected: Teammate | null
  onClose: () => void
  /** Gets the title that the work has been given. */
  onAssigned: (title: string) => void
}

/**
 * Each choice narrows the next: the teammate and the loaded project give the owned stages, and
 * from these comes the stage. `useWorkChoice` works this out on each render, so this component
 * keeps only the note and the state of the request.
 */
export function AssignWorkDialog({ teammates, preselected, onClose, onAssigned }: AssignWorkDialogProps) {
  const { available, teammateId, teammate, projects, projectId, project, ownedStages, stage, ...choice } =
    useWorkChoice(teammates, preselected)
  const [note, setNote] = useState('')
  const { busy, error, run } = useAction<'assign'>()
  // A done stage can be shown but not submitted. If all owned stages are done, the first is
  // selected, its note says that there is nothing to begin, and the button stays disabled.
  const isReady = Boolean(teammate && projectId && stage && stage.status !== 'done')

  // On success the parent closes the dialog. On failure it stays open with the error, and the
  // choices and the note are kept for another try.
  async function assign() {
    // Narrows the types for the code below, and drops a second submit while the first is still
    // running.
    if (!teammate || !stage || busy) return

    // A note of spaces only becomes empty. Spreading an empty string adds no key, so `title` is
    // then left out rather than sent empty.
    const title = note.trim()
    const work: AssignmentInput = {
      teammateId: teammate.id,
      projectId,
      stageNumber: stage.number,
      ...(title && { title }),
      status: 'queued',
    }
    const assigned = await run(
      'assign',
      () => window.plovin!.agenticTeam.assign(work),
      'Couldn’t assign the work.',
    )
    // The title comes from the answer, because the user may have left the note empty.
    if (assigned.ok) onAssigned(assigned.data.title)
  }

  return (
    <Dialog
      icon={ListPlus}
      title="Assign work"
      subtitle="Give a teammate a stage they own. They wait on you at the gate."
      busy={busy !== null}
      unsaved={note.trim() !== ''}
      onClose={onClose}
      onSubmit={assign}
      footerNote="The work runs on your computer."
      footer={
        <FormButtons busy={busy !== null} onCancel={onClose} disabled={!isReady}>
          Assign
        </FormButtons>
      }
    >
      <div className={styles.form}>
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        <Field label="Teammate">
          <Select value={teammateId} onChange={event => choice.setTeammate(event.target.value)}>
            {available.map(({ id, name, roleTitle }) => (
              <option key={id} value={id}>
                {name} · {roleTitle}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="Project" note={choice.hasNoProjects && 'There is no project yet. Create one first.'}>
          <Select value={projectId} onChange={event => choice.setProject(event.target.value)}>
            {projects.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="Stage" note={project && stage && whenItBegins(project, stage, teammates)}>
          <Select
            disabled={ownedStages.length === 0}
            value={stage?.number ?? ''}
            onChange={event => choice.setStage(event.target.value)}
          >
            {ownedStages.length === 0 && <option value="">No stage this teammate owns</option>}
            {ownedStages.map(({ number, name }) => (
              <option key={number} value={number}>
                {stageLabel(number, name)}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="Note" hint="Optional">
          <Input
            placeholder="What they should pick up"
            maxLength={LONGEST.assignment}
            value={note}
            onChange={event => setNote(event.target.value)}
          />
        </Field>
      </div>
    </Dialog>
  )
}

/** The teammate, the project and the stage that are chosen. Until the user has chosen, the most likely ones are. */
function useWorkChoice(teammates: readonly Teammate[], preselected: Teammate | null) {
  // Only what the list offers. The chosen teammate is looked up among all, so that a preselected
  // one who is paused is still found.
  const available = teammates.filter(({ paused }) => !paused)
  // The first in the list is mostly an orchestrator, who owns no stage and so can't get any.
  const firstChoice = preselected ?? available.find(({ owns }) => owns.length > 0) ?? available[0]
  // Read once, when the dialog mounts: later changes to the list don't move the choice. Empty if
  // there is nobody to choose.
  const [teammateId, setTeammateId] = useState(firstChoice?.id ?? '')
  const teammate = teammates.find(({ id }) => id === teammateId) ?? preselected

  // Begins with the teammate's present work. If that was stopped, or waits for another computer, it is mostly assigned
  // anew.
  const { projectId: lastProject = '', stageNumber: lastStage = '' } = preselected?.assignment ?? {}
  // An empty string means that nothing is picked yet. The stage is kept as text because a select
  // gives text: stage 3 is '3'.
  const [picked, setPicked] = useState({ projectId: lastProject, stage: String(lastStage) })
  const loadedProjects = useApi('pipeline.listProjects', () => window.plovin!.pipeline.listProjects()).data
  const projects = loadedProjects ?? []
  // Derived rather than stored, so the first project becomes the choice as soon as the projects
  // arrive, without an effect that sets it.
  const projectId = picked.projectId || (projects[0]?.id ?? '')
  const project = useProject(projectId).data

  const ownedStages = project?.stages.filter(stage => teammate && ownsStage(teammate.owns, stage)) ?? []
  // With stage 1 done and 2 open, nothing picked gives 2, while a picked '1' gives 1 although it
  // is done. A picked number that isn't among the owned stages counts as not picked. Undefined if
  // there are no owned stages.
  const stage =
    ownedStages.find(({ number }) => String(number) === picked.stage) ??
    ownedStages.find(({ status }) => status !== 'done') ??
    ownedStages[0]

  return {
    available,
    teammateId,
    teammate,
    projects,
    hasNoProjects: loadedProjects?.length === 0,
    projectId,
    project,
    ownedStages,
    stage,
    // Stores the project on show, even if it was only the default, and clears the stage, since the
    // new teammate may own others.
    setTeammate(id: string) {
      setTeammateId(id)
      setPicked({ projectId, stage: '' })
    },
    setProject: (id: string) => setPicked({ projectId: id, stage: '' }),
    // Fixes the project along with the stage: a stage number means nothing without its project,
    // and the default could change with the list.
    setStage: (stageNumber: string) => setPicked({ projectId, stage: stageNumber }),
  }
}

/** Says what the work has to wait for. Undefined if it begins at once. */
function whenItBegins(
  { stages, paused }: Project,
  stage: Project['stages'][number],
  teammates: readonly Teammate[],
): string | undefined {
  // The first reason that applies is the one shown, so the order matters: a paused orchestrator is
  // named before a paused project, and both before an earlier stage.
  if (stage.status === 'done') return 'This stage is done: there is nothing to begin.'

  const orchestrator = orchestratorOf(teammates)
  if (!orchestrator) return 'It stays queued until the team has an orchestrator.'
  if (orchestrator.paused) return `It stays queued while ${orchestrator.name} is paused.`

  if (paused) return 'It stays queued while the project is paused.'
  // The nearest open stage counts, provided that `stages` is in ascending order. For stage 5 with
  // 2 and 4 open, it names 4.
  const openBefore = stages.findLast(({ number, status }) => number < stage.number && status !== 'done')
  return openBefore && `It begins after ${stageLabel(openBefore.number, openBefore.name)}.`
}
