/** Where the window opens: every project of the workspace, and the ways to add one. */
import { CircleAlert, FolderPlus, GitBranch, Plus } from 'lucide-react'
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { ProjectCard } from '../../../main/session/records'
import { useConnectivity, useProjects } from '../../ui/data'
import { Page } from '../../ui/frame/page'
import { Button, EmptyState, Loading } from '../../ui/kit'
import { OnlineButton, StageActionsGuard, useSelectedProject, useStageAccess } from '../../ui/session'
import { ImportRepositoryDialog } from '../import/import-dialog'
import { wantsNewProject } from '../navigation'
import { NewProjectDialog } from '../new-project/new-project-dialog'
import { useArrivals } from './arrivals'
import { DeleteProjectDialog } from './delete-project-dialog'
import { ProjectList } from './project-list'
import { ProjectMenu } from './project-menu'
import type { Point } from './project-row'
import styles from './projects-screen.module.css'

/** The dialog or menu that is open over the list. */
type Layer =
  | { kind: 'new' | 'import' }
  | { kind: 'menu'; card: ProjectCard; at: Point }
  | { kind: 'delete'; card: ProjectCard }

export function ProjectsScreen() {
  const { projects, look } = useProjects()
  const [layer, setLayer] = useState<Layer | null>(null)
  const add = (kind: 'new' | 'import') => setLayer({ kind })
  const openMenu = useCallback((card: ProjectCard, at: Point) => setLayer({ kind: 'menu', card, at }), [])
  const openProject = useOpenProject()

  // The list is asked for anew whenever the screen opens. Until the answer comes, the last one is shown.
  useEffect(look, [look])
  useNewProjectIntent(() => add('new'))

  return (
    <Page crumbs={[{ label: 'Projects' }]} actions={<AddButtons badge onAdd={add} />}>
      {projects.length > 0 ? (
        <ProjectList projects={projects} onAction={openProject} onMenu={openMenu} />
      ) : (
        <>
          <h1 className={styles.unseen}>Projects</h1>
          <NoProjects onAdd={add} />
        </>
      )}
      <OpenLayer layer={layer} onChange={setLayer} onOpen={openProject} />
    </Page>
  )
}

/** In place of the list: it is still loading, couldn't be loaded, or is empty. */
function NoProjects({ onAdd }: { onAdd: (kind: 'new' | 'import') => void }) {
  const { loading, error, reload } = useProjects()
  const { online } = useConnectivity()

  if (loading) return <Loading className={styles.middle}>Loading projects…</Loading>
  if (error) {
    return (
      <EmptyState
        icon={CircleAlert}
        title="Couldn’t load projects"
        description={online ? error : 'Waiting for the connection…'}
        actions={<Button onClick={reload}>Try again</Button>}
        className={styles.middle}
      />
    )
  }
  return (
    <EmptyState
      icon={FolderPlus}
      title="No projects yet"
      description="Start from a one-line premise. The pipeline takes it through spec, features, identity, design, build, testing and deployment, pausing for your approval at every stage."
      actions={<AddButtons onAdd={onAdd} />}
      className={styles.middle}
    />
  )
}

const AddButtons = ({ badge, onAdd }: { badge?: boolean; onAdd: (kind: 'new' | 'import') => void }) => (
  <StageActionsGuard badge={badge}>
    <OnlineButton icon={GitBranch} onClick={() => onAdd('import')}>
      Import repository
    </OnlineButton>
    <OnlineButton variant="primary" icon={Plus} onClick={() => onAdd('new')}>
      New project
    </OnlineButton>
  </StageActionsGuard>
)

interface OpenLayerProps {
  layer: Layer | null
  onChange: (layer: Layer | null) => void
  onOpen: (card: ProjectCard, to: string) => void
}

function OpenLayer({ layer, onChange, onOpen }: OpenLayerProps) {
  const repositories = useProjects().projects.map(card => card.repository)
  const { onCreated, onImported, onDeleted } = useArrivals()
  const close = () => onChange(null)

  /** A handler that closes the layer first, and then does the same as the one that is given. */
  const closeThen =
    <Args extends unknown[]>(handler: (...args: Args) => void) =>
    (...args: Args) => {
      close()
      handler(...args)
    }

  switch (layer?.kind) {
    case 'new':
      return (
        <NewProjectDialog existingRepos={repositories} onClose={close} onCreated={closeThen(onCreated)} />
      )
    case 'import':
      return (
        <ImportRepositoryDialog
          existingRepos={repositories}
          onClose={close}
          onImported={closeThen(onImported)}
        />
      )
    case 'menu':
      return (
        <ProjectMenu
          {...layer.at}
          onClose={close}
          onOpen={closeThen(() => onOpen(layer.card, '/pipeline'))}
          onDelete={() => onChange({ kind: 'delete', card: layer.card })}
        />
      )
    case 'delete':
      return (
        <DeleteProjectDialog
          project={layer.card}
          onClose={close}
          onDeleted={closeThen(() => onDeleted(layer.card))}
        />
      )
    default:
      return null
  }
}

/** Selects a project and goes to a screen, since every screen shows the selected project. */
function useOpenProject() {
  const { select } = useSelectedProject()
  const navigate = useNavigate()
  return useCallback(
    ({ id, name, repository }: ProjectCard, to: string) => {
      select({ id, name, repo: repository })
      void navigate(to)
    },
    [select, navigate],
  )
}

/**
 * Other screens can lead here with the wish for a new project. It is taken out of the history at once, also for users who
 * may not add one: going back must not ask again.
 */
function useNewProjectIntent(onNewProject: () => void) {
  const { state, pathname } = useLocation()
  const { canRun } = useStageAccess()
  const navigate = useNavigate()
  const fulfil = useEffectEvent(() => {
    if (canRun) onNewProject()
    void navigate(pathname, { replace: true, state: null })
  })

  const isWanted = wantsNewProject(state)
  useEffect(() => {
    if (isWanted) fulfil()
  }, [isWanted])
}
