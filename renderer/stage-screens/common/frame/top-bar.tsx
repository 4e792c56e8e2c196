/** The top of every stage’s screen, and what stands in the screen’s place while there is nothing of the stage to show. */
import { ArrowLeft, Layers } from 'lucide-react'
import { type ReactNode, useContext } from 'react'
import { Link } from 'react-router'
import { kindOf } from '../../../../common/stage-kinds'
import { shownStatus } from '../../../../common/whose-turn'
import { pad2 } from '../../../ui/format'
import {
  Badge,
  Button,
  type Crumb,
  EmptyState,
  Icon,
  InlineAlert,
  Loading,
  StageRunHeader,
  StalePill,
  Topbar,
} from '../../../ui/kit'
import { useSelectedProject } from '../../../ui/session'
import styles from './frame.module.css'
import { Middle } from './layout'
import { OpenStageContext } from './neighbours'
import page from './stage-page.module.css'
import type { StageHandle } from './stage-view'

/** On the screens of these kinds, the project’s name in the top bar is no link. */
const WITHOUT_PROJECT_LINK: ReadonlySet<unknown> = new Set(['testing', 'deploy_test'])

interface TopBarProps {
  /** Stands in the place of the stage’s number and name. */
  title?: string
  /** The buttons at the end of the bar. */
  children?: ReactNode
}

export function TopBar({ title, children }: TopBarProps) {
  const { selected } = useSelectedProject()
  const stage = useContext(OpenStageContext)?.stage
  const stageTitle = stage ? `${pad2(stage.number)} · ${stage.name}` : ''
  const crumbs: Crumb[] = [{ label: 'Pipeline', to: '/pipeline' }, { label: title ?? stageTitle }]
  if (selected) {
    const isLink = !stage || !WITHOUT_PROJECT_LINK.has(kindOf(stage))
    crumbs.unshift({ label: selected.name, to: isLink ? '/pipeline' : undefined })
  }
  return <Topbar crumbs={crumbs} actions={children} />
}

/** Stands in the place of a stage's screen that can't be shown, as while no project is selected. */
export const Missing = ({ title, body }: { title: string; body: string }) => (
  <>
    <TopBar title={title} />
    <Middle>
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
    </Middle>
  </>
)

interface StageLoadingProps extends Pick<TopBarProps, 'title'> {
  handle: Pick<StageHandle, 'loading' | 'error'> & { reload: () => unknown }
}

export const StageLoading = ({ handle: { loading, error, reload }, title }: StageLoadingProps) => (
  <>
    <TopBar title={title} />
    {loading && <KnownHead />}
    <Middle>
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
    </Middle>
  </>
)

/**
 * The head as far as the pipeline knows it, while the stage itself loads. Assistive technology passes over it, and reads only the
 * whole head.
 */
function KnownHead() {
  const stage = useContext(OpenStageContext)?.stage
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
