/** What the project’s stages have produced so far, in a few lines. */
import type { Artifact, Project } from '../../../../main/session/records'
import type { Loaded } from '../../../ui/data'
import { pad2 } from '../../../ui/format'
import { Button, Card, CardTitle } from '../../../ui/kit'
import { NotLoaded } from '../not-loaded'
import styles from './rail.module.css'
import { type RailArtifactRow, railArtifacts } from './rail-artifacts'

/**
 * Typed as a Record over the row's statuses, so a status added to RailArtifactRow fails to compile
 * here until it has a tone.
 */
const STATUS_TONE: Record<RailArtifactRow['status'], string> = {
  Approved: 'success',
  'Needs review': 'warning',
  Generating: 'accent',
}

interface ArtifactsCardProps {
  project: Project
  artifacts: Loaded<Artifact[]>
  onViewAll: () => void
}

export function ArtifactsCard({ project, artifacts, onViewAll }: ArtifactsCardProps) {
  return (
    <Card role="group" aria-label="Artifacts" className={styles.card}>
      <CardTitle
        aside={
          <Button variant="link" onClick={onViewAll}>
            View all
          </Button>
        }
      >
        Artifacts
      </CardTitle>
      <ArtifactLines project={project} artifacts={artifacts} />
    </Card>
  )
}

function ArtifactLines({ project, artifacts }: Pick<ArtifactsCardProps, 'project' | 'artifacts'>) {
  // Only absent data stops here. An empty array is truthy, so it goes on to the message for a
  // project without artifacts.
  if (!artifacts.data) return <NotLoaded {...artifacts}>Loading…</NotLoaded>

  // The rows arrive sorted, with one for each stage, so the stage number can serve as the list key
  // below as long as stage numbers are unique.
  const rows = railArtifacts(project.stages, artifacts.data)
  // A project can have artifacts and still end up here: superseded ones give no row, so it also
  // takes a stage that is generating to fill the list.
  if (!rows.length) {
    return (
      <p className={styles.none}>No artifacts yet. Each stage adds its output here for you to approve.</p>
    )
  }
  return (
    <ul>
      {rows.map(({ stage, files, status }) => (
        <li key={stage} className={styles.artifact}>
          <span className={styles.number}>{pad2(stage)}</span>
          <span title={files} className={styles.files}>
            {files}
          </span>
          <span data-tone={STATUS_TONE[status]} className={styles.status}>
            {status}
          </span>
        </li>
      ))}
    </ul>
  )
}
