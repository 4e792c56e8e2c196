/** Takes the place of the results while there are none: tells which checks will run, and has the button that runs them. */
import { Play, TestTubeDiagonal } from 'lucide-react'
import { CHECKS } from '../../../common/checks'
import { policyLine } from '../../../main/core/bridge/testing-policy'
import { OS, pad2 } from '../../ui/format'
import { StageActionsGuard } from '../../ui/session'
import { OnlineButton, PlannedWork, useNeighbours, useStageAgent } from '../common'
import styles from './stage07-screen.module.css'
import type { LoadedStage07 } from './use-stage07'

/**
 * Fills the results area before there are results, in one of three versions: locked, canceled or
 * ready to begin. The state of the handle decides the title, the description and the button label,
 * and the planned checks become the rows. The stage before supplies the words for what a locked
 * stage waits for. The start button and its notes are left out when another computer has the run
 * or the repository is missing.
 */
export function TestingEmpty({ handle }: { handle: LoadedStage07 }) {
  const { upstream } = useNeighbours()
  const { phase, run, checkout, base, planned, featuresDoc, testing, elsewhere, missingRepository } =
    handle.state
  const { product } = useStageAgent()
  const isLocked = phase === 'locked'
  // Null unless the run was canceled, so this one value switches the title, the description and
  // the button label together. A run with any other status gets the wording of a first run.
  const canceledRun = run?.status === 'canceled' ? run : null
  // The fallback keeps the locked description a whole sentence when there is no neighbour before
  // this stage.
  const stageBefore = upstream ? `stage ${pad2(upstream.number)} · ${upstream.name}` : 'the earlier stage'

  // Locked is asked first, so a locked stage speaks of what it waits for even if its last run was
  // canceled. A `loopReturn` on the stage before means that findings were sent back, hence “again”
  // in that title.
  function title() {
    if (isLocked) {
      return upstream?.loopReturn
        ? 'Testing starts again once the code is mended'
        : 'Testing starts once the MVP is merged'
    }
    return canceledRun ? `Run #${canceledRun.number} was canceled` : 'Run the checks on the MVP'
  }

  return (
    <PlannedWork
      label="Checks"
      width={680}
      icon={TestTubeDiagonal}
      title={title()}
      description={
        isLocked ? (
          `Approve ${stageBefore} (every phase merged) and the checks run on its code.`
        ) : (
          <>
            {canceledRun?.error?.message && `${canceledRun.error.message} `}
            {canceledRun ? 'The checks' : 'They'} run on {OS.thisDevice} in{' '}
            {checkout ? <code>{checkout}</code> : 'the project’s checkout'}, on the stage’s own branch cut
            from <code>{base}</code>. Findings must be fixed or dismissed with a reason before Build-result.md
            can be approved.
          </>
        )
      }
      rowsLabel="Checks to run"
      rows={planned.map(({ key, name, tool }) =>
        key === 'llm_review'
          ? { name, state: product, detail: `${product} compares the code with ${featuresDoc}` }
          : { name, state: tool, detail: CHECKS[key].what },
      )}
      waitsFor={isLocked ? upstream : undefined}
    >
      {!elsewhere && !missingRepository && (
        <>
          <StageActionsGuard>
            <OnlineButton variant="primary" icon={Play} disabled={handle.busy} onClick={handle.start}>
              {canceledRun ? 'Run the checks again' : 'Run checks'}
            </OnlineButton>
          </StageActionsGuard>
          <p className={styles.notes}>
            The LLM review uses {product} (a few cents to a dollar per run).
            <span title="Test settings (top bar): this project, this computer">{policyLine(testing)}</span>
          </p>
        </>
      )}
    </PlannedWork>
  )
}
