/** The test environment that a workflow of the repository deploys to. */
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

interface ActionsForm extends HostedForm {
  /** The name of its file. Empty: it is picked at each deployment. */
  workflow: string
}

export function ActionsSetupDialog({ handle, onClose }: SetupDialogProps) {
  const { config, facts } = handle.state
  const { authorized = false, repository, workflows = [], error, suggested } = facts.githubActions ?? {}
  const { form, edit, unsaved } = useEdits<ActionsForm>({
    ...hostedForm(config),
    workflow: config?.githubActionsWorkflow ?? suggested ?? '',
  })
  const isListed = workflows.some(({ file }) => file === form.workflow)
  // One that the list doesn’t have any more isn’t saved unseen.
  const workflow = isListed || !workflows.length ? form.workflow.trim() : ''
  const note = `${
    repository ? `${repository}. ` : 'This project needs a GitHub repository. '
  }Blank: Plovin picks a workflow named deploy (or the first active one). The workflow should define \`on: workflow_dispatch\`, or already run on the commit.`
  return (
    <SetupFrame
      handle={handle}
      onClose={onClose}
      unsaved={unsaved}
      subtitle={`This stage deploys with GitHub Actions (its template lists GitHub Actions). Kept on ${OS.thisDevice}.`}
      services={[
        {
          toolId: 'github_actions',
          ok: authorized,
          title: authorized ? 'GitHub Actions' : 'Connect GitHub Actions',
          detail: !authorized
            ? 'Integrations → GitHub Actions. Same GitHub connection as Repository providers.'
            : error
              ? `Couldn’t list workflows: ${error}`
              : 'Runs the repository’s workflow on this commit',
        },
        ...cloudflareFor(handle.state, 'Points the test address at the URL the workflow published'),
      ]}
      input={
        authorized && repository ? { ...hostedInput(form), githubActionsWorkflow: workflow || null } : null
      }
    >
      {workflows.length ? (
        <Field label="Workflow" note={note}>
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
          note={note}
          value={form.workflow}
          onChange={name => edit({ workflow: name })}
        />
      )}
      <HostedFields
        form={form}
        onEdit={edit}
        addressNote={`${
          usesCloudflare(handle.state)
            ? 'Plovin points it at the GitHub Deployment URL the workflow published (a CNAME in Cloudflare).'
            : 'Point it at the URL the workflow published, in your DNS.'
        } Blank: that GitHub Deployment URL is the test URL.`}
        pathsNote="Each must answer 2xx (after redirects)."
      />
    </SetupFrame>
  )
}
