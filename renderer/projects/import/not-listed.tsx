/** A list that couldn't be loaded, and another try. */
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
