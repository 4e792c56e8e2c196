/** Stands in the place of a screen's contents while they are loading, or if they couldn't be loaded. */
import { CircleAlert } from 'lucide-react'
import type { Loaded } from '../../ui/data'
import { uncapitalized } from '../../ui/format'
import { Button, EmptyState, Loading } from '../../ui/kit'

interface FirstAnswerProps {
  loaded: Pick<Loaded<unknown>, 'loading' | 'error' | 'errorCode' | 'reload'>
  /** The screen's name, as "Agentic team". */
  name: string
  className?: string
}

export function FirstAnswer({
  loaded: { loading, error, errorCode, reload },
  name,
  className,
}: FirstAnswerProps) {
  if (loading) return <Loading className={className}>Loading the {uncapitalized(name)}…</Loading>

  // The workspace's server is older than this screen: "team_unsupported" or "agentic_team_unsupported".
  const isUnsupported = errorCode?.endsWith('team_unsupported')
  return (
    <EmptyState
      icon={CircleAlert}
      title={isUnsupported ? `${name} isn’t available yet` : `Couldn’t load the ${uncapitalized(name)}`}
      description={error}
      actions={
        <Button variant="primary" onClick={reload}>
          Try again
        </Button>
      }
      className={className}
    />
  )
}
