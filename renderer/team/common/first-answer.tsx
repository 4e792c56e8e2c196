/** What stands in the place of a screen's contents until there is something to show. */
import { CircleAlert } from 'lucide-react'
import { uncapitalized } from '../../ui/format'
import { Button, EmptyState, Loading } from '../../ui/kit'
import type { Polled } from './polled'

export interface FirstAnswerProps {
  polled: Pick<Polled<unknown>, 'loading' | 'error' | 'reload'>
  /** Of the screen: "Agentic team" */
  name: string
  className?: string
}

export function FirstAnswer({ polled: { loading, error, reload }, name, className }: FirstAnswerProps) {
  if (loading) return <Loading className={className}>Loading the {uncapitalized(name)}…</Loading>
  const isUnsupported = error?.code.endsWith('team_unsupported')
  return (
    <EmptyState
      icon={CircleAlert}
      title={isUnsupported ? `${name} isn’t available yet` : `Couldn’t load the ${uncapitalized(name)}`}
      description={error?.message ?? 'Couldn’t load the data.'}
      actions={
        <Button variant="primary" onClick={reload}>
          Try again
        </Button>
      }
      className={className}
    />
  )
}
