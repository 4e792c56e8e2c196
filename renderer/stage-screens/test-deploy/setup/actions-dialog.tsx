/** The setup of a test environment that a GitHub Actions workflow of the repository deploys to. */
import type { DeployFacts } from '../../../../main/stages/test-deploy/records'
import { OS } from '../../../ui/format'
import { Field, Select, TextEntry } from '../../../ui/kit'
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
 * Extends the two hosted fields, so that HostedFields and hostedInput take the whole form as it is
 * and the dialog handles the workflow alone.
 */
interface ActionsForm extends HostedForm {
  /** The name of the workflow's file. Empty: each deployment picks a workflow itself. */
  workflow: string
}

/**
 * Works out what is shown and saved anew on each render, from the stage's facts and the form. The
 * input given to SetupFrame is null until GitHub Actions is authorized and the repository is
 * known, and Save is disabled until then.
 */
export function ActionsSetupDialog({ handle, onClose }: SetupDialogProps) {
  const { config, facts } = handle.state
  // The facts may have no githubActions. These defaults then read as not authorized, without a
  // repository and with an empty list, so the dialog still renders and simply can't be saved.
  const { authorized = false, repository, workflows = [], suggested } = facts.githubActions ?? {}
  // A saved workflow comes before the suggested one, and that one before a blank.
  const { form, edit, edits } = useEdits<ActionsForm>(handle.state.projectId, {
    ...hostedForm(config),
    workflow: config?.githubActionsWorkflow ?? suggested ?? '',
  })

  // A saved workflow that the repository doesn't have any more can't be shown as chosen, so it isn't saved again either.
  const isListed = workflows.some(({ file }) => file === form.workflow)
  // If "gone.yml" is saved and the list has just "deploy.yml", this is blank and the select shows
  // its first option. While the list is empty, as after an error, there is nothing to compare
  // with, so the text stays, trimmed. The form itself isn't changed.
  const workflow = isListed || !workflows.length ? form.workflow.trim() : ''

  const repositoryNote = repository ? `${repository}.` : 'This project needs a GitHub repository.'
  const workflowNote = `${repositoryNote} Blank: Plovin picks a workflow named deploy (or the first active one). The workflow should define \`on: workflow_dispatch\`, or already run on the commit.`
  // Depends on the tools of the stage, not on whether Cloudflare is authorized.
  const addressNote = usesCloudflare(handle.state)
    ? 'Plovin points it at the GitHub Deployment URL the workflow published (a CNAME in Cloudflare).'
    : 'Point it at the URL the workflow published, in your DNS.'
  return (
    <SetupFrame
      handle={handle}
      onClose={onClose}
      edits={edits}
      subtitle={`This stage deploys with GitHub Actions (its template lists GitHub Actions). Kept on ${OS.thisDevice}.`}
      services={[
        {
          toolId: 'github_actions',
          ok: authorized,
          title: authorized ? 'GitHub Actions' : 'Connect GitHub Actions',
          detail: actionsDetail(facts.githubActions),
        },
        ...cloudflareFor(handle.state, 'Points the test address at the URL the workflow published'),
      ]}
      input={
        authorized && repository ? { ...hostedInput(form), githubActionsWorkflow: workflow || null } : null
      }
    >
      {workflows.length ? (
        <Field label="Workflow" note={workflowNote}>
          <Select autoFocus value={workflow} onChange={event => edit({ workflow: event.target.value })}>
            <option value="">Pick when it deploys ({suggested ?? 'a deploy workflow'})</option>
            {workflows.map(({ id, name, file }) => (
              <option key={id} value={file}>
                {name} ({file})
              </option>
            ))}
          </Select>
        </Field>
      ) : (
        <TextEntry
          label="Workflow"
          autoFocus
          placeholder={suggested ?? 'deploy.yml'}
          note={workflowNote}
          value={form.workflow}
          onChange={name => edit({ workflow: name })}
        />
      )}
      <HostedFields
        form={form}
        onEdit={edit}
        addressNote={`${addressNote} Blank: that GitHub Deployment URL is the test URL.`}
        pathsNote="Each must answer 2xx (after redirects)."
      />
    </SetupFrame>
  )
}

/**
 * The order counts: without the facts or the authorization, the way to connect is told before any
 * error of the list.
 */
function actionsDetail(githubActions: DeployFacts['githubActions']): string {
  if (!githubActions?.authorized) {
    return 'Integrations → GitHub Actions. Same GitHub connection as Repository providers.'
  }
  // This error doesn't keep the setup from being saved: with an empty list, the workflow is typed
  // by hand.
  if (githubActions.error) return `Couldn’t list workflows: ${githubActions.error}`
  return 'Runs the repository’s workflow on this commit'
}
