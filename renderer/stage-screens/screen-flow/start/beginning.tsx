/** Fills the pane while there are no screens yet: what the stage waits for, what it will do, or what it is doing. */
import { LayoutTemplate, Sparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { EmptyState } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import {
  Lacks,
  LockedStage,
  OnlineButton,
  Pane,
  PaneBody,
  useLacks,
  useNeighbours,
  useStageAgent,
} from '../../common'
import { FlowError, PenMissing } from '../notices'
import type { LoadedStage04 } from '../use-stage04'
import { inputsOf } from '../words'
import { FirstImport } from './first-import'
import { FirstWork } from './first-work'
import styles from './start.module.css'

/**
 * `onGenerate` serves only the path where the agent draws the design. `State` hands it to
 * `FirstDesign`, while `FirstImport` gets the handle alone and starts its import from there,
 * because an import also needs a source chosen by the user.
 */
interface BeginningProps {
  handle: LoadedStage04
  onGenerate: () => void
}

export const Beginning = (props: BeginningProps) => (
  <Pane aria-label="Screen flow">
    <PaneBody className={styles.middle}>
      <State {...props} />
    </PaneBody>
  </Pane>
)

/**
 * The order of the checks decides what is shown. Work in progress comes first, so a running agent
 * is shown whatever the phase is. The lock comes next, ahead of the mode, so neither an import nor
 * a first design offers its start button while a stage to wait for is known.
 */
function State({ handle, onGenerate }: BeginningProps) {
  const { upstream } = useNeighbours()
  const { working, phase, pendingStage, mode } = handle.state
  if (working) return <FirstWork handle={handle} />
  // The stage named by the state wins, and the upstream neighbour is the fallback. `Locked` needs
  // a name and a number to show, so with neither of them the phase alone doesn’t select it and the
  // mode decides.
  const waitsFor = pendingStage ?? upstream
  if (phase === 'locked' && waitsFor) return <Locked state={handle.state} waitsFor={waitsFor} />
  return mode === 'import' ? (
    <FirstImport handle={handle} />
  ) : (
    <FirstDesign handle={handle} onGenerate={onGenerate} />
  )
}

interface LockedProps {
  state: Stage04View
  waitsFor: { number: number; name: string }
}

/**
 * The sentence from `whatFollows` is followed by the call to approve, so both have to read well
 * together. Only the import sentence names the awaited stage itself; the other two name the
 * documents that the design is made from.
 */
function Locked({ state: { mode, featuresDoc }, waitsFor: { number, name } }: LockedProps) {
  const whatFollows = () => {
    if (mode === 'import') return `The design is imported once ${name} is approved.`
    if (mode === 'single_page') return 'The page is designed from the approved SPEC and styleguide.md.'
    return `The screens are designed from the approved ${featuresDoc} and styleguide.md.`
  }
  return (
    <LockedStage number={number}>
      {whatFollows()} Approve {name} to unlock this stage.
    </LockedStage>
  )
}

function FirstDesign({ handle, onGenerate }: BeginningProps) {
  const { product } = useStageAgent()
  const { stage, mode, checkout, repository, pen, error, failedTool, elsewhere } = handle.state
  // That Pen.dev is missing is said by a notice of its own.
  const lacks = useLacks(stage).filter(({ toolId }) => toolId !== 'pen_dev')
  const isPage = mode === 'single_page'
  // `pen_dev` was filtered out of `lacks`, so `pen.installed` has to be tested separately. With
  // Pen.dev installed and one other tool lacking, `lacks.length` is 1: the button is left out and
  // `Lacks` is shown, with `onGenerate` as its `onMended`. An error hides both `Lacks` and
  // `PenMissing` in favour of `FlowError`. `handle.isUnavailable` is weaker than these conditions:
  // it disables the button but leaves it in place.
  const canStart = pen.installed && !lacks.length && error === null && !elsewhere

  return (
    <div className={styles.start}>
      <EmptyState
        icon={LayoutTemplate}
        title={isPage ? 'Design the page' : 'Design the screen flow'}
        description={
          <>
            {purposeOf(handle.state, product)}
            <SmallPrint>
              design.pen lives in{' '}
              <code>{checkout ? `${checkout}/.vask/design` : `a clone of ${repository}`}</code>
            </SmallPrint>
            {pen.installed && !pen.running && !failedTool && (
              <SmallPrint>Pen.dev opens when the run starts.</SmallPrint>
            )}
          </>
        }
        actions={
          canStart && (
            <StageActionsGuard>
              <OnlineButton
                variant="primary"
                icon={Sparkles}
                disabled={handle.isUnavailable}
                onClick={onGenerate}
              >
                {isPage ? 'Generate page' : 'Generate screen flow'}
              </OnlineButton>
            </StageActionsGuard>
          )
        }
        className={styles.intro}
      />
      {error !== null ? (
        <FlowError handle={handle} lead stacked />
      ) : (
        !pen.installed && <PenMissing handle={handle} />
      )}
      {error === null && pen.installed && <Lacks lacks={lacks} onMended={onGenerate} />}
    </div>
  )
}

/** Says what the first run will do. */
function purposeOf(state: Stage04View, agentProduct: string): string {
  // No inputs give an empty string, which the `&&` below passes on, so the sentence closes up
  // without a dangling "from" or "and". Two inputs A and B become "A and B", and then " from A and
  // B" for a flow.
  const inputs = inputsOf(state).join(' and ')
  if (state.mode === 'single_page') {
    // The SPEC is already named in this sentence, so the inputs are added to it with "and" instead
    // of opening with "from".
    const andInputs = inputs && ` and ${inputs}`
    return `${agentProduct} designs the landing page in Pen.dev from the SPEC${andInputs}: the tokens and components first, then one frame per section, top to bottom — the hero with the call to action first. It writes DESIGN.md.`
  }
  const fromInputs = inputs && ` from ${inputs}`
  return `${agentProduct} designs every screen in Pen.dev${fromInputs}: the tokens and components first, then a screen for each feature in scope and the flows between them. It writes DESIGN.md, and Plovin checks that every feature has a screen.`
}

const SmallPrint = ({ children }: { children: ReactNode }) => <span className={styles.small}>{children}</span>
