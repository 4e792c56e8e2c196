/** What both ways of deploying through somebody else’s service ask for: an address of one’s own, and what is tested. */

import type { SetupInput, SetupView } from '../../../../main/stages/common/deploying/setup/records'
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { TextEntry } from '../../../ui/kit'
import { pathsOf } from '../../common/deploy/text-entry'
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

interface HostedFieldsProps {
  form: HostedForm
  onEdit: (change: Partial<HostedForm>) => void
  addressNote: string
  pathsNote: string
}

export const HostedFields = ({ form, onEdit, addressNote, pathsNote }: HostedFieldsProps) => (
  <>
    <TextEntry
      label="Test address (optional)"
      placeholder={EXAMPLE_ADDRESS}
      note={addressNote}
      value={form.hostname}
      onChange={hostname => onEdit({ hostname })}
    />
    <TextEntry
      label="Smoke test paths"
      placeholder="/ /health"
      note={pathsNote}
      value={form.smokePaths}
      onChange={smokePaths => onEdit({ smokePaths })}
    />
  </>
)

export const usesCloudflare = ({ stage }: Stage08View): boolean => stage.tools.includes('cloudflare')

/** None where the stage does without Cloudflare. */
export const cloudflareFor = (state: Stage08View, does: string): Service[] =>
  usesCloudflare(state)
    ? [
        {
          ok: state.facts.cloudflare,
          warn: true,
          title: 'Cloudflare',
          detail: state.facts.cloudflare
            ? does
            : 'Authorize it to create the test address’s DNS record (or create it yourself).',
        },
      ]
    : []
