/** Stands in place of a list that couldn't be loaded, with a button to try again. */
import { Button, InlineAlert } from '../../ui/kit'

export const NotListed = ({ error, onRetry }: { error: string; onRetry: () => void }) => (
  <InlineAlert
    tone="danger"
    actions={
      <Button variant="link" onClick={onRetry}>
        Retry
      </Button>
    }
  >
    {error}
  </InlineAlert>
)
