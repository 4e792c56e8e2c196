/** What both ways of deploying through somebody else’s service ask for: an address of one’s own, and what is tested. */

import type { SetupInput, SetupView } from '../../../../main/stages/common/deploying/setup/records'
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { pathsOf, TextEntry } from '../../common/deploy/text-entry'
import { EXAMPLE_ADDRESS, type Service } from './setup-frame'

export interface HostedForm {
  hostname: string
  smokePaths: string
}

export const hostedForm = (config: SetupView | null): HostedForm => ({
  hostname: config?.hostname ?? '',
  smokePaths: config?.smokePaths.join(' ') || '/',
})

/** What only a host of one’s own needs is left out, and keeps its value. */
export const hostedInput = ({ hostname, smokePaths }: HostedForm): SetupInput => ({
  hostname,
  smokePaths: pathsOf(smokePaths),
})

export interface HostedFieldProps {
  form: HostedForm
  onEdit: (change: Partial<HostedForm>) => void
  note: string
}

export const AddressField = ({ form, onEdit, note }: HostedFieldProps) => (
  <TextEntry
    label="Test address (optional)"
    autoFocus
    placeholder={EXAMPLE_ADDRESS}
    note={note}
    value={form.hostname}
    onChange={hostname => onEdit({ hostname })}
  />
)

export const PathsField = ({ form, onEdit, note }: HostedFieldProps) => (
  <TextEntry
    label="Smoke test paths"
    placeholder="/ /health"
    note={note}
    value={form.smokePaths}
    onChange={smokePaths => onEdit({ smokePaths })}
  />
)

/** Other paths than the one that is asked for by itself. */
export const pathsApart = (config: SetupView | null) =>
  config && config.smokePaths.join() !== '/' && `paths ${config.smokePaths.join(' ')}`

export const withCloudflare = ({ stage }: Stage08View): boolean => stage.tools.includes('cloudflare')

/** None where the stage does without Cloudflare. */
export const cloudflareFor = (state: Stage08View, does: string): Service[] =>
  withCloudflare(state)
    ? [
        {
          ...{ ok: state.facts.cloudflare, warn: true, title: 'Cloudflare' },
          detail: state.facts.cloudflare
            ? does
            : 'Authorize it to create the test address’s DNS record (or create it yourself).',
        },
      ]
    : []
