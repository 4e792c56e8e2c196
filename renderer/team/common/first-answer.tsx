/** What stands in the place of a screen's contents until there is something to show. */
import { CircleAlert } from 'lucide-react'
import type { Loaded } from '../../ui/data'
import { uncapitalized } from '../../ui/format'
import { Button, EmptyState, Loading } from '../../ui/kit'

interface FirstAnswerProps {
  loaded: Pick<Loaded<unknown>, 'loading' | 'error' | 'errorCode' | 'reload'>
  /** The screen's name: "Agentic team" */
  name: string
  className?: string
}

export function FirstAnswer({
  loaded: { loading, error, errorCode, reload },
  name,
  className,
}: FirstAnswerProps) {
  if (loading) return <Loading className={className}>Loading the {uncapitalized(name)}…</Loading>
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
