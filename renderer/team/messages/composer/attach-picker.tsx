/** Picks a stage or a document of a project, to be shown to others. */
import { FileText, Layers } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { Artifact, Project, ProjectCard, Stage } from '../../../../main/session/records'
import { ask } from '../../../ui/data'
import { pad2 } from '../../../ui/format'
import { Badge, Icon, Loading, Select } from '../../../ui/kit'
import { stageLabel } from '../../common'
import type { ComposerItem } from '../thread/outbox'
import styles from './composer.module.css'

export interface AttachPickerProps {
  projects: readonly ProjectCard[]
  defaultProjectId: string | null
  onPick: (item: ComposerItem, label: string) => void
}

interface Offered {
  project: Project
  artifacts: Artifact[]
}

export function AttachPicker({ projects, defaultProjectId, onPick }: AttachPickerProps) {
  const [projectId, setProjectId] = useState(
    () => (projects.find(({ id }) => id === defaultProjectId) ?? projects[0])?.id,
  )
  const { offered, error } = useOffered(projectId)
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
      {error ? (
        <p role="alert" className={styles.failure}>
          {error}
        </p>
      ) : offered ? (
        <Offers {...offered} onPick={onPick} />
      ) : (
        <Loading className={styles.nothing}>Loading…</Loading>
      )}
    </div>
  )
}

function useOffered(projectId: string | undefined) {
  const [answer, setAnswer] = useState<{ id: string; offered?: Offered; error?: string } | null>(null)
  useEffect(() => {
    if (!projectId) return
    let current = true
    async function load(id: string) {
      const { getProject, getArtifacts } = window.plovin!.pipeline
      const [project, artifacts] = await Promise.all([
        ask(() => getProject(id), 'Couldn’t load the project.'),
        ask(() => getArtifacts(id)),
      ])
      if (!current) return
      if (!project.ok) return setAnswer({ id, error: project.error.message })
      const ordered = (artifacts.ok ? artifacts.data : []).toSorted(
        (a, b) => a.stageNumber - b.stageNumber || a.fileName.localeCompare(b.fileName),
      )
      setAnswer({ id, offered: { project: project.data, artifacts: ordered } })
    }
    void load(projectId)
    return () => {
      current = false
    }
  }, [projectId])
  return answer?.id === projectId ? { ...answer } : { offered: undefined, error: undefined }
}

function Offers({ project, artifacts, onPick }: Offered & Pick<AttachPickerProps, 'onPick'>) {
  const place = { projectId: project.id, projectName: project.name }
  const pickStage = ({ number, name, status }: Stage) =>
    onPick(
      {
        input: { kind: 'stage', projectId: project.id, stageNumber: number },
        preview: {
          kind: 'stage',
          ...place,
          stageNumber: number,
          stageName: name,
          stageStatus: status,
          note: null,
        },
      },
      stageLabel(number, name),
    )
  const pickArtifact = ({ id, stageNumber, fileName, currentVersion: version }: Artifact) => {
    const stage = project.stages.find(({ number }) => number === stageNumber)
    const stageName = stage?.name ?? `Stage ${pad2(stageNumber)}`
    onPick(
      {
        input: { kind: 'artifact', artifactId: id, version },
        preview: {
          kind: 'artifact',
          artifactId: id,
          ...place,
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
  return (
    <>
      <h3 className={styles.heading}>Stages</h3>
      <ul>
        {project.stages.map(stage => (
          <li key={stage.number}>
            <button type="button" className={styles.offer} onClick={() => pickStage(stage)}>
              <Icon icon={Layers} className={styles.offerIcon} />
              <span className={styles.offerName}>{stageLabel(stage.number, stage.name)}</span>
              <Badge status={stage.status} />
            </button>
          </li>
        ))}
      </ul>
      <h3 className={styles.heading}>Artifacts</h3>
      {artifacts.length === 0 && <p className={styles.nothing}>No artifacts in this project yet.</p>}
      <ul>
        {artifacts.map(artifact => (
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
