/** The part of the setup that Vercel and GitHub Actions have in common: a test address, and the paths of the smoke test. */
import type { SetupInput, SetupView } from '../../../../main/stages/common/deploying/setup/records'
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { TextEntry } from '../../../ui/kit'
import { pathsOf } from '../../common/deploy/fields'
import { EXAMPLE_ADDRESS, type Service } from './setup-frame'

export interface HostedForm {
  hostname: string
  smokePaths: string
}

export const hostedForm = (config: SetupView | null): HostedForm => ({
  hostname: config?.hostname ?? '',
  smokePaths: config?.smokePaths.join(' ') || '/',
})

/** Fields that only deployments to a test host use are left out, so they keep their values. */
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

/** Cloudflare as a service of the environment, if the stage has it among its tools. `purpose` tells what it does there. */
export function cloudflareFor(state: Stage08View, purpose: string): Service[] {
  if (!usesCloudflare(state)) return []
  const isAuthorized = state.facts.cloudflare
  return [
    {
      ok: isAuthorized,
      warn: true,
      title: 'Cloudflare',
      detail: isAuthorized
        ? purpose
        : 'Authorize it to create the test address’s DNS record (or create it yourself).',
    },
  ]
}
