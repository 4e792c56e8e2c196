/** The notice of a stage whose setup is there but can't be read, as while the key store is locked. */
import { Button, InlineAlert } from '../../../ui/kit'
import type { StageHandle } from '../frame/stage-view'

interface SetupProblemProps {
  handle: Pick<StageHandle, 'reload'>
  /** Null: there is none. */
  problem: string | null
}

export const SetupProblem = ({ handle, problem }: SetupProblemProps) =>
  problem !== null && (
    <InlineAlert
      tone="danger"
      actions={
        <Button size="sm" onClick={handle.reload}>
          Try again
        </Button>
      }
    >
      {problem}
    </InlineAlert>
  )
