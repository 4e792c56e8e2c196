/** Before the first import: the user says where the design is, and starts it. */
import { Import } from 'lucide-react'
import { useState } from 'react'
import { EmptyState } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { OnlineButton, useStageAgent } from '../../common'
import { FlowError, NoSource } from '../notices'
import type { LoadedStage04 } from '../use-stage04'
import { initialChoice, inputOf } from './import-choice'
import { ImportSourceForm } from './import-source-form'
import styles from './start.module.css'

export function FirstImport({ handle }: { handle: LoadedStage04 }) {
  const { product } = useStageAgent()
  const { state, pending, isUnavailable, importDesign, showRefusal } = handle
  // The initializer runs on the first render only, so later updates of the state don’t overwrite
  // what the user has picked or typed. It leaves `pen` null even when an earlier source is known,
  // so a tool other than Figma needs a document picked before the import can start.
  const [choice, setChoice] = useState(() => initialChoice(state))
  // Derived on each render and not stored, so it follows both the choice and the readiness of the
  // tools. A ready Figma with a blank link still gives an input, with `link: null`; any other tool
  // gives null until a document is picked. Null disables the button.
  const input = inputOf(choice, state.sources)

  // A null input short-circuits: `importDesign` isn’t called and there is no refusal to show.
  // Otherwise the call is awaited, and only a refusal needs handling here.
  const start = async () => {
    const refusal = input && (await importDesign(input))
    if (refusal) showRefusal(refusal)
  }

  return (
    <div className={styles.start}>
      <EmptyState
        icon={Import}
        title="Import the design"
        description={`This stage builds on a design that already exists. ${product} reads it — without changing it — lists every screen and the flows between them, and writes DESIGN.md; Plovin shows a thumbnail of each screen for you to review.`}
        className={styles.intro}
      />
      {state.error !== null ? (
        <FlowError handle={handle} lead={!input} stacked />
      ) : (
        !state.sources.some(({ ready }) => ready) && <NoSource handle={handle} />
      )}
      <StageActionsGuard>
        <div className={styles.form}>
          <ImportSourceForm
            handle={handle}
            choice={choice}
            onChange={setChoice}
            disabled={pending}
            lead={state.error === null}
          />
        </div>
      </StageActionsGuard>
      {!state.elsewhere && (
        <StageActionsGuard>
          <OnlineButton variant="primary" icon={Import} disabled={isUnavailable || !input} onClick={start}>
            Import design
          </OnlineButton>
        </StageActionsGuard>
      )}
    </div>
  )
}
