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

/** What lies over the list. */
type Layer =
  | { kind: 'new' | 'import' }
  | { kind: 'menu'; card: ProjectCard; at: Point }
  | { kind: 'delete'; card: ProjectCard }

export function ProjectsScreen() {
  const { projects, loading, error, reload, look } = useProjects()
  const { online } = useConnectivity()
  const [layer, setLayer] = useState<Layer | null>(null)
  const add = (kind: 'new' | 'import') => setLayer({ kind })
  const openMenu = useCallback((card: ProjectCard, at: Point) => setLayer({ kind: 'menu', card, at }), [])
  const open = useOpenProject()

  useEffect(look, [look])
  useNewProjectIntent(() => add('new'))

  return (
    <Page crumbs={[{ label: 'Projects' }]} actions={<AddButtons badge onAdd={add} />}>
      {projects.length > 0 ? (
        <ProjectList projects={projects} onAction={open} onMenu={openMenu} />
      ) : (
        <>
          <h1 className={styles.unseen}>Projects</h1>
          {loading ? (
            <Loading className={styles.middle}>Loading projects…</Loading>
          ) : error ? (
            <EmptyState
              icon={CircleAlert}
              title="Couldn’t load projects"
              description={online ? error : 'Waiting for the connection…'}
              actions={<Button onClick={reload}>Try again</Button>}
              className={styles.middle}
            />
          ) : (
            <EmptyState
              icon={FolderPlus}
              title="No projects yet"
              description="Start from a one-line premise. The pipeline takes it through spec, features, identity, design, build, testing and deployment, pausing for your approval at every stage."
              actions={<AddButtons onAdd={add} />}
              className={styles.middle}
            />
          )}
        </>
      )}
      <Layers layer={layer} change={setLayer} onOpen={open} />
    </Page>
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

interface LayersProps {
  layer: Layer | null
  change: (layer: Layer | null) => void
  onOpen: (card: ProjectCard, to: string) => void
}

function Layers({ layer, change, onOpen }: LayersProps) {
  const repositories = useProjects().projects.map(card => card.repository)
  const { created, imported, deleted } = useArrivals()
  const close = () => change(null)
  const closing =
    <Args extends unknown[]>(then: (...args: Args) => void) =>
    (...args: Args) => {
      close()
      then(...args)
    }

  switch (layer?.kind) {
    case 'new':
      return <NewProjectDialog existingRepos={repositories} onClose={close} onCreated={closing(created)} />
    case 'import':
      return (
        <ImportRepositoryDialog existingRepos={repositories} onClose={close} onImported={closing(imported)} />
      )
    case 'menu':
      return (
        <ProjectMenu
          {...layer.at}
          onClose={close}
          onOpen={closing(() => onOpen(layer.card, '/pipeline'))}
          onDelete={() => change({ kind: 'delete', card: layer.card })}
        />
      )
    case 'delete':
      return (
        <DeleteProjectDialog
          project={layer.card}
          onClose={close}
          onDeleted={closing(() => deleted(layer.card))}
        />
      )
    default:
      return null
  }
}

/** The screen that opens shows the project that is selected. */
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

/** Other screens ask for a new project on the way here. The wish is used up whether or not it may be granted. */
function useNewProjectIntent(ask: () => void) {
  const { state, pathname } = useLocation()
  const { canRun } = useStageAccess()
  const navigate = useNavigate()
  const take = useEffectEvent(() => {
    if (canRun) ask()
    void navigate(pathname, { replace: true, state: null })
  })
  const wanted = wantsNewProject(state)
  useEffect(() => {
    if (wanted) take()
  }, [wanted])
}
