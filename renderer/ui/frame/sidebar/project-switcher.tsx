/** Which project's screens the sidebar leads to. */
import { Check, Plus } from 'lucide-react'
import { type KeyboardEvent, type Ref, useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { ProjectCard } from '../../../../main/session/records'
import { matchProjects } from '../../../projects/list/card-view'
import { NEW_PROJECT } from '../../../projects/navigation'
import { useProjects } from '../../data'
import { Button, Icon, Popover, SearchInput } from '../../kit'
import { useSelectedProject } from '../../session'
import styles from './sidebar.module.css'
import { Choice, SwitcherButton } from './switcher'

/** The screens that show nothing without a project. */
const PROJECT_ROUTE = /^\/(?:pipeline|artifacts|runs|metrics)(?:\/|$)/

/** So many projects fit into the open menu. With more, it has a search field. */
const WITHOUT_SEARCH = 8

interface Props {
  collapsed: boolean
  /**
   * Ends up on the button itself, so the sidebar can focus and click it from outside.
   */
  ref: Ref<HTMLButtonElement>
}

/**
 * Names the selected project on a button and hands the popover's `close` to the list, which calls
 * it before it leads anywhere. Both read the selection from `useSelectedProject`, so a choice in
 * the list needs no callback up to here.
 */
export function ProjectSwitcher({ collapsed, ref }: Props) {
  const name = useSelectedProject().selected?.name
  // Folded, the button shows no text, so the tooltip has to say what the name belongs to, as
  // "Project: Atlas". Unfolded, the tooltip is the bare name, for when it is cut off.
  const collapsedTitle = name ? `Project: ${name}` : 'Select a project'
  return (
    <Popover
      aria-label="Project"
      className={styles.projects}
      style={{ maxHeight: 'calc(100vh - 150px)' }}
      trigger={({ open, toggle }) => (
        <SwitcherButton
          ref={ref}
          overline="Project"
          name={name ?? 'Select a project…'}
          collapsed={collapsed}
          title={collapsed ? collapsedTitle : name}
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
  const [query, setQuery] = useState('')
  // The order counts: Enter in the search field opens the first of these.
  const matches = matchProjects(projects, query)
  // Closes the list before the address changes, so it doesn't stay open over the new screen.
  // `state` travels with the navigation, as `NEW_PROJECT` does below.
  const goTo = (path: string, state?: unknown) => {
    onClose()
    void navigate(path, { state })
  }

  // Only an empty list gives way to these notes. Projects that are already there stay usable
  // during a reload or after a failed one.
  if (projects.length === 0 && (loading || error)) {
    return <p className={styles.note}>{loading ? 'Loading projects…' : error}</p>
  }
  // Selects first, then navigates: the pipeline shows nothing without a project. The card's
  // `repository` becomes `repo` in the selection.
  const openProject = ({ id, name, repository }: ProjectCard) => {
    select({ id, name, repo: repository })
    goTo('/pipeline')
  }
  const openFirstMatch = (event: KeyboardEvent) => {
    // With an input method, Enter ends a word.
    const isTyping = event.nativeEvent.isComposing
    // A query of spaces alone opens nothing, even if the list below has entries.
    if (event.key !== 'Enter' || isTyping || !query.trim() || !matches[0]) return
    // Else the browser would go on to press the button that gets the focus when the list closes.
    event.preventDefault()
    openProject(matches[0])
  }
  const clearSelection = () => {
    clear()
    // At "/runs/12" the screen would be left without its project, so this leads to the projects.
    // At "/settings" the user stays where they are. The pattern wants a slash or the end after the
    // word, so "/runsheet" wouldn't count.
    if (PROJECT_ROUTE.test(pathname)) goTo('/projects')
    else onClose()
  }

  // The search field comes with the ninth project. The row that clears the selection hides during
  // a search, so only matches are listed then.
  return (
    <>
      {projects.length > WITHOUT_SEARCH && (
        <SearchInput
          ref={takeFocus}
          label="Search projects"
          value={query}
          onQuery={setQuery}
          onKeyDown={openFirstMatch}
          className={styles.search}
        />
      )}
      {selected && !query && (
        <Choice current={false} mark={null} onClick={clearSelection}>
          <span className={styles.quiet}>Clear selection</span>
        </Choice>
      )}
      {projects.length === 0 && <p className={styles.note}>No projects yet.</p>}
      {projects.length > 0 && matches.length === 0 && (
        <p className={styles.note}>No project matches “{query.trim()}”.</p>
      )}
      <div className={styles.choices}>
        {matches.map(project => (
          <ProjectChoice
            key={project.id}
            project={project}
            isCurrent={project.id === selected?.id}
            onOpen={openProject}
          />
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

interface ProjectChoiceProps {
  project: ProjectCard
  isCurrent: boolean
  onOpen: (project: ProjectCard) => void
}

/**
 * Only the current project gets the ref, so a long list opens scrolled to it.
 */
const ProjectChoice = ({ project, isCurrent, onOpen }: ProjectChoiceProps) => (
  <Choice
    ref={isCurrent ? bringIntoSight : undefined}
    current={isCurrent}
    mark={isCurrent && <Icon icon={Check} className={styles.chosen} />}
    onClick={() => onOpen(project)}
  >
    <span title={project.name} className={styles.choiceName}>
      {project.name}
    </span>
    <code title={project.repository} className={styles.repository}>
      {project.repository}
    </code>
  </Choice>
)

/**
 * Stands outside the component so that it stays the same function: React calls a ref anew when its
 * function changes, and one written inline would pull the focus back at each render.
 */
const takeFocus = (field: HTMLInputElement | null) => field?.focus()
/**
 * `nearest` scrolls no further than needed, and not at all if the choice is already in view.
 */
const bringIntoSight = (choice: HTMLElement | null) => choice?.scrollIntoView({ block: 'nearest' })
