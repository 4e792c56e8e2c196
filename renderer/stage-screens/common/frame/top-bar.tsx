/** The top of every stage’s screen, and what stands in the screen’s place while there is nothing of the stage to show. */
import { ArrowLeft, Layers } from 'lucide-react'
import { createContext, type ReactNode, useContext } from 'react'
import { Link } from 'react-router'
import { shownStatus } from '../../../../common/whose-turn'
import type { Stage } from '../../../../main/session/records'
import {
  Badge,
  Button,
  EmptyState,
  Icon,
  InlineAlert,
  Loading,
  StageRunHeader,
  StalePill,
  Topbar,
} from '../../../ui/kit'
import { type SelectedProject, useSelectedProject } from '../../../ui/session'
import styles from './frame.module.css'
import page from './stage-page.module.css'
import type { StageHandle } from './stage-view'

export interface TopBarProps {
  project?: Pick<SelectedProject, 'name'> | null
  title: string
  /** The project’s name leads nowhere. */
  plainProject?: boolean
  /** The actions. */
  children?: ReactNode
}

export function TopBar({ project, title, plainProject = false, children }: TopBarProps) {
  const crumbs = [
    ...(project ? [{ label: project.name, to: plainProject ? undefined : '/pipeline' }] : []),
    { label: 'Pipeline', to: '/pipeline' },
    { label: title },
  ]
  return <Topbar crumbs={crumbs} actions={children} />
}

export function Missing({ title, body }: { title: string; body: string }) {
  const { selected } = useSelectedProject()
  return (
    <>
      <TopBar project={selected} title={title} />
      <div className={styles.middle}>
        <EmptyState
          icon={Layers}
          title={title}
          description={body}
          actions={
            <Link to="/pipeline" className={styles.back}>
              <Icon icon={ArrowLeft} />
              Back to the pipeline
            </Link>
          }
        />
      </div>
    </>
  )
}

/** The stage as its project's pipeline shows it, whose own screen may still be loading. */
export const KnownStage = createContext<Stage | null>(null)

interface StageLoadingProps extends Omit<TopBarProps, 'children'> {
  s: Pick<StageHandle, 'loading' | 'error'> & { reload: () => unknown }
}

export const StageLoading = ({ s: { loading, error, reload }, ...bar }: StageLoadingProps) => (
  <>
    <TopBar {...bar} />
    {loading && <KnownHead />}
    <div className={styles.middle}>
      {loading ? (
        <Loading>Loading the stage…</Loading>
      ) : (
        <InlineAlert
          tone="danger"
          title="Couldn’t load the stage"
          actions={
            <Button size="sm" variant="primary" onClick={reload}>
              Try again
            </Button>
          }
        >
          {error}
        </InlineAlert>
      )}
    </div>
  </>
)

/** Whose turn it is, while the rest loads. Only the whole head is read out. */
function KnownHead() {
  const stage = useContext(KnownStage)
  if (!stage) return null
  const badge = (
    <>
      <Badge status={shownStatus(stage)} />
      {stage.stale && <StalePill />}
    </>
  )
  return (
    <div aria-hidden className={page.head}>
      <StageRunHeader number={stage.number} title={stage.name} badge={badge} />
    </div>
  )
}
