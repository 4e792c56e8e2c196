/** Lets the user pick a stage or a document of a project, to attach it to a message. */
import { FileText, Layers } from 'lucide-react'
import { useState } from 'react'
import { shownStatus, standingOf } from '../../../../common/whose-turn'
import type { Artifact, Project, ProjectCard, Stage } from '../../../../main/session/records'
import { type Loaded, useArtifacts, useProject } from '../../../ui/data'
import { pad2, stageLabel } from '../../../ui/format'
import { Badge, Icon, Loading, Select } from '../../../ui/kit'
import type { ComposerItem } from '../thread/outbox'
import styles from './composer.module.css'

/**
 * The picker only reports a choice. Adding it to the message, and refusing it when there are too
 * many, is up to `onPick`.
 */
export interface AttachPickerProps {
  projects: readonly ProjectCard[]
  defaultProjectId: string | null
  /**
   * `label` is the short name under which the composer lists the item until it is sent.
   */
  onPick: (item: ComposerItem, label: string) => void
}

/**
 * Loads the chosen project and its artifacts anew whenever another project is selected, and offers
 * both in one list.
 */
export function AttachPicker({ projects, defaultProjectId, onPick }: AttachPickerProps) {
  // Worked out once, when the picker is mounted; later changes of the props don't move the user's
  // selection. With projects a and b, the default b selects b, while null or an unknown id selects
  // a. Without projects the id is undefined.
  const [projectId, setProjectId] = useState(
    () => (projects.find(({ id }) => id === defaultProjectId) ?? projects[0])?.id,
  )
  // This hook and the next run before the check for a missing project, since hooks can't be
  // skipped. They therefore have to accept an undefined id.
  const project = useProject(projectId, { failure: 'Couldn’t load the project.' })
  const artifacts = useArtifacts(projectId)
  // Waits for both answers, so that the list of stages doesn't appear first and then grow. A
  // failure of the artifacts alone doesn't hide the stages: `Offers` shows that error under its
  // own heading.
  const isLoading = project.loading || artifacts.loading
  if (!projectId) return <p className={styles.nothing}>There are no projects to share yet.</p>
  return (
    <div className={styles.picker}>
      <Select aria-label="Project" value={projectId} onChange={event => setProjectId(event.target.value)}>
        {projects.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </Select>
      {isLoading && <Loading className={styles.nothing}>Loading…</Loading>}
      {!isLoading && project.data && <Offers project={project.data} artifacts={artifacts} onPick={onPick} />}
      {!isLoading && !project.data && (
        <p role="alert" className={styles.failure}>
          {project.error}
        </p>
      )}
    </div>
  )
}

/**
 * The project comes as plain data, because its failure was dealt with before. The artifacts come
 * with their error, which is shown here.
 */
interface OffersProps extends Pick<AttachPickerProps, 'onPick'> {
  project: Project
  artifacts: Loaded<Artifact[]>
}

/** The project's stages and documents, each as a button. */
function Offers({ project, artifacts: { data, error }, onPick }: OffersProps) {
  // `toSorted` makes a copy, so the loaded list, which others may hold as well, keeps its order.
  // Stage numbers decide first, then file names: 2 b.md, 1 z.md, 2 a.md becomes 1 z.md, 2 a.md, 2
  // b.md. Without data the result is undefined, not an empty list, and the drawing below relies on
  // that difference.
  const artifacts = data?.toSorted(
    (a, b) => a.stageNumber - b.stageNumber || a.fileName.localeCompare(b.fileName),
  )

  // `input` is what is sent. `preview` is what the message shows until the service has answered.
  const projectOfItem = { projectId: project.id, projectName: project.name }
  // The input names the stage by project and number only. Name, status and halt go into the
  // preview, which needs them to draw a complete card without asking for the stage again.
  const pickStage = (stage: Stage) => {
    const { number, name } = stage
    onPick(
      {
        input: { kind: 'stage', projectId: project.id, stageNumber: number },
        preview: {
          kind: 'stage',
          ...projectOfItem,
          stageNumber: number,
          stageName: name,
          stageStatus: shownStatus(stage),
          halt: stage.halt,
          note: null,
        },
      },
      stageLabel(number, name),
    )
  }

  // The version is fixed at the moment of picking: the message refers to the version that was
  // listed, not to whichever is current later.
  const pickArtifact = ({ id, stageNumber, fileName, currentVersion: version }: Artifact) => {
    const stage = project.stages.find(({ number }) => number === stageNumber)
    // An artifact knows only the number of its stage. If the project has no stage with that
    // number, a name is made from the number, so that the preview is never without one.
    const stageName = stage?.name ?? `Stage ${pad2(stageNumber)}`
    onPick(
      {
        input: { kind: 'artifact', artifactId: id, version },
        preview: {
          kind: 'artifact',
          artifactId: id,
          ...projectOfItem,
          stageNumber,
          stageName,
          fileName,
          version,
          note: null,
        },
      },
      fileName,
    )
  }
  // Under the artifacts there are three cases: undefined shows the error, an empty list shows that
  // there are none, and anything else shows the buttons.
  return (
    <>
      <h3 className={styles.heading}>Stages</h3>
      <ul>
        {project.stages.map(stage => (
          <li key={stage.number}>
            <button type="button" className={styles.offer} onClick={() => pickStage(stage)}>
              <Icon icon={Layers} className={styles.offerIcon} />
              <span className={styles.offerName}>{stageLabel(stage.number, stage.name)}</span>
              <Badge status={standingOf(stage)} />
            </button>
          </li>
        ))}
      </ul>
      <h3 className={styles.heading}>Artifacts</h3>
      {!artifacts?.length && (
        <p className={styles.nothing}>{artifacts ? 'No artifacts in this project yet.' : error}</p>
      )}
      <ul>
        {artifacts?.map(artifact => (
          <li key={artifact.id}>
            <button type="button" className={styles.offer} onClick={() => pickArtifact(artifact)}>
              <Icon icon={FileText} className={styles.offerIcon} />
              <span title={artifact.fileName} className={styles.fileName}>
                {artifact.fileName}
              </span>
              <span className={styles.offerNote}>
                {pad2(artifact.stageNumber)} · v{artifact.currentVersion}
              </span>
            </button>
          </li>
        ))}
      </ul>
    </>
  )
}
