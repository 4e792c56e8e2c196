/** The main paths through the screens, step by step, and what no screen shows yet. */
import { ArrowRight } from 'lucide-react'
import type { Flow, ShownScreen, Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { counted } from '../../../ui/format'
import { cx, Icon } from '../../../ui/kit'
import { useStageAgent } from '../../common'
import { Gaps } from '../gaps'
import shared from '../stage04-screen.module.css'
import type { Thumbnails } from '../use-thumbnails'
import { displayRatio, featureNames } from '../words'
import styles from './flows.module.css'
import { Wireframe } from './wireframe'

interface FlowsProps {
  view: Stage04View
  thumbnails: Thumbnails
  onOpenScreen: (screen: ShownScreen) => void
}

export function Flows({ view, thumbnails, onOpenScreen }: FlowsProps) {
  const { flows, gaps, screens, features } = view
  const { name } = useStageAgent()
  if (!flows.length && !gaps.length) {
    return (
      <p className={shared.empty}>
        No flows yet. {name} lists the main paths through the screens when it designs them.
      </p>
    )
  }
  const homeless = gaps.filter(({ screenId }) => screenId === null).length
  return (
    <>
      {flows.map(flow => (
        <section key={flow.id} aria-label={flow.name} className={styles.flow}>
          <header className={styles.head}>
            <h3 className={styles.name}>{flow.name}</h3>
            <span className={styles.facts}>{counted(flow.steps.length, 'step')}</span>
          </header>
          <Steps flow={flow} screens={screens} thumbnails={thumbnails} onOpenScreen={onOpenScreen} />
          {flow.features.length > 0 && (
            <p className={styles.facts}>Covers: {featureNames(flow.features, features)}</p>
          )}
        </section>
      ))}
      {gaps.length > 0 && (
        <section aria-label="Missing" className={styles.flow}>
          <h3 className={styles.name}>Missing</h3>
          <Gaps view={view} />
          {homeless > 0 && (
            <p className={styles.facts}>
              {homeless} {homeless === 1 ? 'feature has' : 'features have'} no screen at all.
            </p>
          )}
        </section>
      )}
    </>
  )
}

interface StepsProps extends Omit<FlowsProps, 'view'> {
  flow: Flow
  screens: readonly ShownScreen[]
}

const Steps = ({ flow, screens, thumbnails, onOpenScreen }: StepsProps) => (
  <ol className={styles.steps}>
    {flow.steps.map((id, index) => {
      const screen = screens.find(each => each.id === id)
      return (
        // biome-ignore lint/suspicious/noArrayIndexKey: a path may come through a screen twice
        <li key={index}>
          <button
            type="button"
            disabled={!screen}
            title={screen?.name}
            className={styles.step}
            onClick={() => screen && onOpenScreen(screen)}
          >
            <StepPicture screen={screen} src={screen && thumbnails[screen.nodeId]} />
            <span className={styles.stepName}>{screen?.name ?? id}</span>
          </button>
          {index < flow.steps.length - 1 && (
            <span className={styles.onward}>
              <Icon icon={ArrowRight} />
            </span>
          )}
        </li>
      )
    })}
  </ol>
)

function StepPicture({ screen, src }: { screen?: ShownScreen; src?: string }) {
  const display = screen ? displayRatio(screen) : null
  return (
    <span className={styles.frame}>
      {src ? (
        <img
          src={src}
          alt=""
          decoding="async"
          draggable={false}
          className={cx(styles.picture, display !== null && styles.display)}
          style={display ? { aspectRatio: display } : undefined}
        />
      ) : (
        <Wireframe missing={!screen?.found} />
      )}
    </span>
  )
}
