/** The test environment on Vercel, which builds and hosts each deployment. */
import { VERCEL_CNAME } from '../../../../main/core/bridge/test-deploy'
import type { DeployFacts } from '../../../../main/stages/test-deploy/records'
import { OS } from '../../../ui/format'
import { Field, Input, Select, TextEntry } from '../../../ui/kit'

import { type VariablesEdit, variablesEdit, variablesInput } from '../../common/deploy/variables'
import { VariablesField } from '../../common/deploy/variables-field'
import {
  cloudflareFor,
  HostedFields,
  type HostedForm,
  hostedForm,
  hostedInput,
  usesCloudflare,
} from './hosted'
import { type SetupDialogProps, SetupFrame, useEdits } from './setup-frame'

interface VercelForm extends HostedForm, VariablesEdit {
  team: string
  project: string
}

type Vercel = DeployFacts['vercel']
type Team = NonNullable<NonNullable<Vercel>['teams']>[number]

export function VercelSetupDialog({ handle, onClose }: SetupDialogProps) {
  const { config, facts } = handle.state
  const { vercel, envExample } = facts
  const { form, edit, unsaved } = useEdits<VercelForm>({
    ...hostedForm(config),
    ...variablesEdit(config?.envKeys, envExample),
    team: config?.vercelTeam ?? '',
    project: config?.vercelProject ?? '',
  })
  const teams = vercel?.teams ?? null
  const team = teamOf(form.team, teams)
  const isComplete = vercel?.authorized && (team || !teams || teams.length < 2)
  return (
    <SetupFrame
      handle={handle}
      onClose={onClose}
      unsaved={unsaved}
      subtitle={`This stage deploys on Vercel (its template lists Vercel). Kept on ${OS.thisDevice}; the variables stay encrypted (${OS.keychain}).`}
      services={[
        {
          toolId: 'vercel',
          ok: vercel?.authorized ?? false,
          title: vercel?.authorized ? 'Vercel' : 'Authorize Vercel',
          detail: !vercel?.authorized
            ? 'Integrations → Vercel. Plovin deploys through Vercel’s MCP server.'
            : vercel.error
              ? `Couldn’t list the teams: ${vercel.error}`
              : 'Builds and hosts the preview deployments',
        },
        ...cloudflareFor(handle.state, 'Points the test address at Vercel (a CNAME)').map(service => ({
          ...service,
          toolId: 'cloudflare',
        })),
      ]}
      input={
        isComplete
          ? {
              ...hostedInput(form),
              vercelTeam: team || null,
              vercelProject: form.project.trim() || null,
              ...variablesInput(form),
            }
          : null
      }
    >
      <Field label="Vercel team">
        {teams && teams.length > 1 ? (
          <Select autoFocus value={team} onChange={event => edit({ team: event.target.value })}>
            <option value="">Choose the team…</option>
            {teams.map(each => (
              <option key={each.id} value={each.id}>
                {labelOf(each)}
              </option>
            ))}
          </Select>
        ) : (
          <Input readOnly value={onlyTeam(vercel)} />
        )}
      </Field>
      <TextEntry
        label="Vercel project"
        autoFocus={!teams || teams.length < 2}
        placeholder={vercel?.suggestedProject || 'my-app'}
        note={`Created in the team on the first deployment when it doesn’t exist. Blank: ${vercel?.suggestedProject || 'the repository’s name'}.`}
        value={form.project}
        onChange={project => edit({ project })}
      />
      <HostedFields
        form={form}
        onEdit={edit}
        addressNote={`${
          usesCloudflare(handle.state)
            ? 'Plovin points it at Vercel (a CNAME in Cloudflare, DNS only) and assigns it to each new deployment.'
            : `Point it at ${VERCEL_CNAME} (a CNAME) in your DNS; Plovin assigns it to each new deployment.`
        } Blank: the deployment’s Vercel URL is the test URL.`}
        pathsNote="Each must answer 2xx (after redirects). When Vercel Authentication protects the preview, Plovin uses the project’s automation bypass."
      />
      <VariablesField
        label="Preview variables"
        stored={config?.envKeys ?? []}
        example={envExample}
        editEnv={form.editEnv}
        env={form.env}
        onEdit={edit}
        note="Set on the Vercel project as encrypted Preview variables before each deployment."
      />
    </SetupFrame>
  )
}

/** The chosen one may have been another account’s; the only one needs no choice. */
function teamOf(chosen: string, teams: readonly Team[] | null): string {
  if (!teams) return chosen
  const [only] = teams
  if (teams.length === 1) return only!.id
  if (teams.some(({ id }) => id === chosen)) return chosen
  return ''
}

const labelOf = ({ name, slug }: Team) => `${name} (${slug})`

function onlyTeam(vercel: Vercel): string {
  const { teams = null, authorized = false } = vercel ?? {}
  if (!teams) return authorized ? 'Read when it deploys' : '—'
  return teams[0] ? labelOf(teams[0]) : 'Personal account'
}
