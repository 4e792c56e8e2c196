/** The tab of flows: the main paths through the screens, step by step, and below them the coverage gaps. */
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
  /**
   * Called only with a screen that was found in the view’s list, as a step without one has a
   * disabled button.
   */
  onOpenScreen: (screen: ShownScreen) => void
}

export function Flows({ view, thumbnails, onOpenScreen }: FlowsProps) {
  const { flows, gaps, screens, features } = view
  const { name } = useStageAgent()
  // Gaps alone are enough to show the tab: an import may bring no flows and still lack states.
  if (!flows.length && !gaps.length) {
    return (
      <p className={shared.empty}>
        No flows yet. {name} lists the main paths through the screens when it designs them.
      </p>
    )
  }

  // A gap with a null `screenId` belongs to a feature that no screen shows. One that names a
  // screen is a partial gap and isn’t counted, so a single gap on `wake-up-call` gives 0 and the
  // closing line is left out.
  const withoutScreen = gaps.filter(({ screenId }) => screenId === null).length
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
          {withoutScreen > 0 && (
            <p className={styles.facts}>
              {withoutScreen} {withoutScreen === 1 ? 'feature has' : 'features have'} no screen at all.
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

/**
 * Draws the path in its own order, with an arrow after each step but the last: four steps have
 * three arrows.
 */
const Steps = ({ flow, screens, thumbnails, onOpenScreen }: StepsProps) => (
  <ol className={styles.steps}>
    {flow.steps.map((id, index) => {
      // A step may name a screen that isn’t in the list. It keeps its place in the path, but its
      // button is disabled and shows the bare id. Thumbnails go by the screen’s `nodeId`, not by
      // this id.
      const screen = screens.find(candidate => candidate.id === id)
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

/**
 * Falls back to a wireframe whenever there is no picture. `missing` is true both for a step
 * without a screen and for a screen whose `found` is false; a screen that was found and merely has
 * no thumbnail gets the ordinary wireframe.
 */
function StepPicture({ screen, src }: { screen?: ShownScreen; src?: string }) {
  /** Null for a page in a window, which keeps its own proportions. */
  const ratio = screen ? displayRatio(screen) : null
  // The picture’s alt text is empty because the button already has the screen’s name as text,
  // which would otherwise be read out twice.
  return (
    <span className={styles.frame}>
      {src ? (
        <img
          src={src}
          alt=""
          decoding="async"
          draggable={false}
          className={cx(styles.picture, ratio !== null && styles.display)}
          style={ratio ? { aspectRatio: ratio } : undefined}
        />
      ) : (
        <Wireframe missing={!screen?.found} />
      )}
    </span>
  )
}
