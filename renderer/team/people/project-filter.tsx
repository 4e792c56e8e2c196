/** The menu that limits the team's overview to one project. */
import { Check, Filter } from 'lucide-react'
import type { TeamProject } from '../../../main/team/records'
import { MenuButton, MenuItem, MenuLabel, MenuSeparator } from '../../ui/kit'
import styles from './team.module.css'

interface ProjectFilterProps {
  /** Null while they are loading. */
  projects: TeamProject[] | null
  /** Null: all projects are shown. */
  chosen: TeamProject | null
  /**
   * Called with null for “All projects”. The menu keeps no choice of its own, so the caller has to
   * pass the new one back as the chosen project.
   */
  onChoose: (projectId: string | null) => void
}

/**
 * While the projects are loading the button is disabled. An empty list leaves just “All projects”,
 * without a separator below it.
 */
export const ProjectFilter = ({ projects, chosen, onChoose }: ProjectFilterProps) => (
  <MenuButton
    icon={Filter}
    disabled={!projects}
    title={chosen?.name}
    label={<span className={styles.filterName}>{chosen?.name ?? 'All projects'}</span>}
    align="right"
    menu={{ className: styles.filter }}
  >
    <MenuLabel>Show</MenuLabel>
    <MenuItem label="All projects" aside={!chosen && <Chosen />} onClick={() => onChoose(null)} />
    {projects && projects.length > 0 && <MenuSeparator />}
    {projects?.map(({ id, name, repository }) => (
      <MenuItem
        key={id}
        label={name}
        note={repository}
        aside={id === chosen?.id && <Chosen />}
        onClick={() => onChoose(id)}
      />
    ))}
  </MenuButton>
)

/**
 * The icon is the only sign of the current choice, so it carries a name for screen readers.
 */
const Chosen = () => <Check size={14} role="img" aria-label="Chosen" />
