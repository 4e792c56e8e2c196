/** Stands in for a screen about one project while none is selected, with the ways to select one. */

import { ArrowRight, ChevronRight, Folder, Plus, Workflow } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { ProjectCard } from '../../../../main/session/records'
import { useProjects } from '../../../ui/data'
import { cardStageLabel, shortRepo } from '../../../ui/format'
import { Page } from '../../../ui/frame/page'
import { Button, EmptyState, Icon, Loading, Panel, StageProgress } from '../../../ui/kit'
import { useSelectedProject } from '../../../ui/session'
import { segmentsOf } from '../../list/card-view'
import { NEW_PROJECT } from '../../navigation'
import styles from './no-project.module.css'

/**
 * The panel is a shortcut, and its "View all" leads to the rest.
 */
const RECENT_LIMIT = 3

interface NoProjectSelectedProps {
  /** The name of the screen that it stands in for. */
  section?: string
  note?: string
}

/**
 * Both buttons go to the same path. "New project" also passes `NEW_PROJECT` as the router's state,
 * which is how the projects screen can tell the two apart without a different address.
 */
export function NoProjectSelected({
  section = 'Pipeline',
  note = 'Pick a project from the switcher in the sidebar to see its pipeline, or start a new one from a single-line premise.',
}: NoProjectSelectedProps) {
  const navigate = useNavigate()
  return (
    <Page crumbs={[{ label: section }]}>
      <div className={styles.middle}>
        <EmptyState
          icon={Workflow}
          title="No project selected"
          description={note}
          actions={
            <>
              <Button icon={Folder} onClick={() => navigate('/projects')}>
                Browse projects
              </Button>
              <Button
                variant="primary"
                icon={Plus}
                onClick={() => navigate('/projects', { state: NEW_PROJECT })}
              >
                New project
              </Button>
            </>
          }
        />
        <RecentProjects />
      </div>
    </Page>
  )
}

function RecentProjects() {
  const { projects, loading } = useProjects()
  const { select } = useSelectedProject()
  const navigate = useNavigate()
  // Newest first, by parsed time. `toSorted` leaves the array from `useProjects` as it is, which a
  // plain `sort` would reorder for everything else that holds it. The cut comes after the sorting,
  // or the first three of the list would be shown instead of the latest three.
  const recent = projects
    .toSorted((a, b) => Date.parse(b.lastActivity) - Date.parse(a.lastActivity))
    .slice(0, RECENT_LIMIT)
  // An empty list that is still loading keeps the panel, with its loading text. Once loading is
  // over and there is still nothing, the panel goes away and leaves the buttons above.
  if (!recent.length && !loading) return null
  // Projects that are already known win over the loading text, so the rows stay while the list is
  // read again.
  return (
    <Panel
      flush
      aria-label="Recent projects"
      title="Recent projects"
      actions={
        <Button variant="link" iconRight={ArrowRight} onClick={() => navigate('/projects')}>
          View all
        </Button>
      }
    >
      {recent.length ? (
        recent.map(card => (
          <RecentRow
            key={card.id}
            card={card}
            onOpen={() => select({ id: card.id, name: card.name, repo: card.repository })}
          />
        ))
      ) : (
        <Loading className={styles.loading}>Loading projects…</Loading>
      )}
    </Panel>
  )
}

/**
 * The whole row is one button. Opening it doesn't navigate: `onOpen` selects the project, and this
 * screen gives way because there is a selection now. The card calls its repository `repository`,
 * while `select` expects `repo`.
 */
function RecentRow({ card, onOpen }: { card: ProjectCard; onOpen: () => void }) {
  const stage = cardStageLabel(card)
  return (
    <button type="button" className={styles.row} onClick={onOpen}>
      <span className={styles.words}>
        <span title={card.name} className={styles.name}>
          {card.name}
        </span>
        <span title={card.repository} className={styles.repository}>
          {shortRepo(card.repository)}
        </span>
      </span>
      <span className={styles.words}>
        <span title={stage} className={styles.stage}>
          {stage}
        </span>
        <StageProgress fluid stages={segmentsOf(card)} />
      </span>
      <Icon icon={ChevronRight} className={styles.chevron} />
    </button>
  )
}
