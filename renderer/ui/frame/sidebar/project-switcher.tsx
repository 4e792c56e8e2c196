/** Which project's screens the sidebar leads to. */
import { Check, Plus } from 'lucide-react'
import type { Ref } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { NEW_PROJECT } from '../../../projects/navigation'
import { useProjects } from '../../data'
import { Button, Icon, Popover } from '../../kit'
import { useSelectedProject } from '../../session'
import styles from './sidebar.module.css'
import { Choice, SwitcherButton } from './switcher'

/** The screens that show nothing without a project. */
const PROJECT_ROUTE = /^\/(?:pipeline|artifacts|runs|metrics)(?:\/|$)/

interface Props {
  collapsed: boolean
  ref: Ref<HTMLButtonElement>
}

export function ProjectSwitcher({ collapsed, ref }: Props) {
  const name = useSelectedProject().selected?.name
  return (
    <Popover
      aria-label="Project"
      className={styles.projects}
      trigger={({ open, toggle }) => (
        <SwitcherButton
          ref={ref}
          overline="Project"
          name={name ?? 'Select a project…'}
          collapsed={collapsed}
          title={collapsed ? (name ? `Project: ${name}` : 'Select a project') : name}
          open={open}
          onClick={toggle}
        />
      )}
    >
      {close => <ProjectList onClose={close} />}
    </Popover>
  )
}

function ProjectList({ onClose }: { onClose: () => void }) {
  const { projects, loading, error } = useProjects()
  const { selected, select, clear } = useSelectedProject()
  const { pathname } = useLocation()
  const navigate = useNavigate()
  const goTo = (path: string, state?: unknown) => {
    onClose()
    void navigate(path, { state })
  }

  if (projects.length === 0 && (loading || error)) {
    return <p className={styles.note}>{loading ? 'Loading projects…' : error}</p>
  }
  return (
    <>
      {selected && (
        <Choice
          current={false}
          mark={null}
          onClick={() => {
            clear()
            if (PROJECT_ROUTE.test(pathname)) goTo('/projects')
            else onClose()
          }}
        >
          <span className={styles.quiet}>Clear selection</span>
        </Choice>
      )}
      {projects.length === 0 && <p className={styles.note}>No projects yet.</p>}
      <div className={styles.choices}>
        {projects.map(({ id, name, repository }) => (
          <Choice
            key={id}
            current={id === selected?.id}
            mark={id === selected?.id && <Icon icon={Check} className={styles.chosen} />}
            onClick={() => {
              select({ id, name, repo: repository })
              goTo('/pipeline')
            }}
          >
            <span title={name} className={styles.choiceName}>
              {name}
            </span>
            <code title={repository} className={styles.repository}>
              {repository}
            </code>
          </Choice>
        ))}
      </div>
      <div className={styles.choicesFoot}>
        <Button variant="ghost" size="sm" onClick={() => goTo('/projects')}>
          Browse all
        </Button>
        <Button variant="ghost" size="sm" icon={Plus} onClick={() => goTo('/projects', NEW_PROJECT)}>
          New project
        </Button>
      </div>
    </>
  )
}
