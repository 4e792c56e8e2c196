/** The setup of a test environment on Vercel, which builds and hosts each deployment. */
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

/**
 * Both fields are plain strings while they are edited. In the input an empty one becomes null, and
 * so does a project name of blanks, as it is trimmed first.
 */
interface VercelForm extends HostedForm, VariablesEdit {
  /** The team's id. Empty: none is chosen. */
  team: string
  /** The project's name on Vercel. Empty: it gets the suggested one. */
  project: string
}

type VercelFacts = DeployFacts['vercel']
/**
 * Taken from the facts' own type, so that it follows that record. The facts and their list of
 * teams can each be missing, hence `NonNullable` twice.
 */
type Team = NonNullable<NonNullable<VercelFacts>['teams']>[number]

/**
 * Lays the user's edits over the saved config, works out which team counts, and hands `SetupFrame`
 * either a complete input or null, which disables Save. Without a saved config, team and project
 * start empty.
 */
export function VercelSetupDialog({ handle, onClose }: SetupDialogProps) {
  const { config, facts } = handle.state
  const { vercel, envExample } = facts
  const { form, edit, edits } = useEdits<VercelForm>(handle.state.projectId, {
    ...hostedForm(config),
    ...variablesEdit(config?.envKeys, envExample),
    team: config?.vercelTeam ?? '',
    project: config?.vercelProject ?? '',
  })
  // Null means that the teams aren't known, which differs from an empty list: `teamOf` and
  // `onlyTeamLabel` treat the two differently.
  const teams = vercel?.teams ?? null
  const mustChooseTeam = teams !== null && teams.length > 1
  // What is shown and saved must come from this and not from `form.team`, which may still hold a
  // team that the connected account doesn't have.
  const team = teamOf(form.team, teams)
  const isAuthorized = vercel?.authorized ?? false
  // With teams a and b and a saved id c, `team` is empty, so Save stays off until one is picked.
  // With an unknown list, or at most one team, being authorized is enough.
  const isComplete = isAuthorized && (team !== '' || !mustChooseTeam)

  const suggestedProject = vercel?.suggestedProject
  const addressNote = usesCloudflare(handle.state)
    ? 'Plovin points it at Vercel (a CNAME in Cloudflare, DNS only) and assigns it to each new deployment.'
    : `Point it at ${VERCEL_CNAME} (a CNAME) in your DNS; Plovin assigns it to each new deployment.`
  return (
    <SetupFrame
      handle={handle}
      onClose={onClose}
      edits={edits}
      subtitle={`This stage deploys on Vercel (its template lists Vercel). Kept on ${OS.thisDevice}; the variables stay encrypted (${OS.keychain}).`}
      services={[
        {
          toolId: 'vercel',
          ok: isAuthorized,
          title: isAuthorized ? 'Vercel' : 'Authorize Vercel',
          detail: vercelDetail(vercel),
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
        {mustChooseTeam ? (
          <Select autoFocus value={team} onChange={event => edit({ team: event.target.value })}>
            <option value="">Choose the team…</option>
            {teams.map(option => (
              <option key={option.id} value={option.id}>
                {teamLabel(option)}
              </option>
            ))}
          </Select>
        ) : (
          <Input readOnly value={onlyTeamLabel(vercel)} />
        )}
      </Field>
      <TextEntry
        label="Vercel project"
        autoFocus={!mustChooseTeam}
        placeholder={suggestedProject || 'my-app'}
        note={`Created in the team on the first deployment when it doesn’t exist. Blank: ${suggestedProject || 'the repository’s name'}.`}
        value={form.project}
        onChange={project => edit({ project })}
      />
      <HostedFields
        form={form}
        onEdit={edit}
        addressNote={`${addressNote} Blank: the deployment’s Vercel URL is the test URL.`}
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

/**
 * A failed listing leaves the service marked as connected, so the error appears in its detail line
 * and doesn't disable Save by itself.
 */
function vercelDetail(vercel: VercelFacts): string {
  if (!vercel?.authorized) return 'Integrations → Vercel. Plovin deploys through Vercel’s MCP server.'
  if (vercel.error) return `Couldn’t list the teams: ${vercel.error}`
  return 'Builds and hosts the preview deployments'
}

/** The id of the team to deploy to, or empty. A chosen team counts only if the account that is connected now has it. */
function teamOf(chosenId: string, teams: readonly Team[] | null): string {
  // Without a list there is nothing to check against, so the saved choice stands.
  if (!teams) return chosenId
  const [firstTeam] = teams
  // A single team wins over whatever was chosen before, because the dialog then shows a read-only
  // field in which the user couldn't correct it.
  if (teams.length === 1) return firstTeam!.id
  // An empty list ends here too: nothing matches, so the result is empty and is saved as null.
  return teams.some(({ id }) => id === chosenId) ? chosenId : ''
}

const teamLabel = ({ name, slug }: Team) => `${name} (${slug})`

/** What stands in the place of the choice when there aren't several teams. */
function onlyTeamLabel(vercel: VercelFacts): string {
  const { teams = null, authorized = false } = vercel ?? {}
  if (!teams) return authorized ? 'Read when it deploys' : '—'
  // The dialog uses this label for at most one team, so the first is the only one. A known but
  // empty list stands for the personal account.
  return teams[0] ? teamLabel(teams[0]) : 'Personal account'
}
