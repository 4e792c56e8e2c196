/** The form for the defaults of new and imported projects: provider, branch names and pull requests. */
import { Check, SquareTerminal } from 'lucide-react'
import { type FormEvent, type ReactNode, useState } from 'react'
import type { RepositoryDefaults } from '../../../main/git/checkout-types'
import type { ReposStatus } from '../../../main/git/repositories/records'
import { Button, Field, Input, SegmentedControl, Select, Switch } from '../../ui/kit'
import { GitHubIcon } from './github-row'
import styles from './repositories.module.css'
import type { Repos } from './use-repos'

/** Shows the user what a pattern for branch names makes of a stage. */
const PREVIEW_STAGE = { stage: '06', slug: 'mvp-implementation' }

/**
 * The defaults that are plain yes or no. Each of them can be bound to a switch as it is.
 */
type Behaviour = 'draftPullRequests' | 'requireGreenChecks' | 'deleteBranchAfterMerge'

const BEHAVIOUR: { field: Behaviour; title: string; note: string }[] = [
  {
    field: 'draftPullRequests',
    title: 'Open pull requests as draft',
    note: 'Stages 06 to 09 open PRs; reviewers mark them ready.',
  },
  {
    field: 'requireGreenChecks',
    title: 'Require a green check before merge',
    note: 'Stage 09 waits for provider status checks to pass.',
  },
  {
    field: 'deleteBranchAfterMerge',
    title: 'Delete branch after merge',
    note: 'Keeps the provider clean after Stage 10 ships.',
  },
]

/**
 * Shows the saved defaults with the user's changes over them. Nothing is stored before the form is
 * submitted: the inputs all go through `change`, and `submit` sends the whole set of values, not
 * only what differs.
 */
export function DefaultsForm({ status, repos }: { status: ReposStatus; repos: Repos }) {
  // Compared as text, because a new load brings new objects with the same content. With equal
  // content the changes stay; an identity check would drop them at each load.
  const savedDefaults = JSON.stringify(status.defaults)
  // `basedOn` has the defaults that the user saw while changing them. If others are saved meanwhile, the changes are
  // dropped.
  const [edited, setEdited] = useState<{ basedOn: string; values: RepositoryDefaults } | null>(null)
  const [isSaved, setIsSaved] = useState(false)
  // Example: the user edits the pattern, then a load brings another default provider. `basedOn` no
  // longer equals the saved text, so the form shows the loaded defaults and the edit is gone.
  const values = edited?.basedOn === savedDefaults ? edited.values : status.defaults
  // Setting a value back by hand counts as no change: the spread in `change` keeps the order of
  // the keys, so the two texts are equal again.
  const hasChanges = JSON.stringify(values) !== savedDefaults

  function change(changed: Partial<RepositoryDefaults>) {
    // Builds on the values that are shown, not on `edited`, so changes that were already dropped
    // don't come back with the next one.
    setEdited({ basedOn: savedDefaults, values: { ...values, ...changed } })
    setIsSaved(false)
  }

  async function submit(event: FormEvent) {
    event.preventDefault()
    // The button is disabled only while nothing has changed. A submit during another action on the
    // repositories is stopped here.
    if (!hasChanges || repos.busy !== null) return
    // After a failed save the changes stay in the form, for another attempt.
    if (!(await repos.saveDefaults(values))) return
    // From here on the form shows the stored defaults, which may differ from what was typed, for
    // example by a trimmed space at the end of the pattern.
    setEdited(null)
    setIsSaved(true)
  }

  return (
    <form className={styles.defaults} onSubmit={submit}>
      <div className={styles.pair}>
        <ProviderChoice status={status} values={values} onChange={change} />
        <div className={styles.protocol}>
          <span className={styles.folderLabel}>Clone protocol</span>
          <SegmentedControl
            label="Clone protocol"
            value={values.cloneProtocol}
            options={[
              { value: 'https', label: 'HTTPS', disabled: values.provider === 'ssh' },
              { value: 'ssh', label: 'SSH' },
            ]}
            onChange={cloneProtocol => change({ cloneProtocol })}
          />
        </div>
      </div>
      <div className={styles.pattern}>
        <Field label="Branch name pattern">
          <Input
            mono
            spellCheck={false}
            value={values.branchPattern}
            onChange={event => change({ branchPattern: event.target.value })}
          />
        </Field>
        <p className={styles.note}>
          Resolves to <code>{previewOf(values.branchPattern)}</code> for the current run.
        </p>
      </div>
      {BEHAVIOUR.map(({ field, ...words }) => (
        <Toggle
          key={field}
          {...words}
          checked={values[field]}
          onChange={checked => change({ [field]: checked })}
        />
      ))}
      <div className={styles.buttons}>
        <Button
          type="submit"
          variant="primary"
          icon={Check}
          loading={repos.busy === 'defaults'}
          disabled={!hasChanges}
        >
          Save defaults
        </Button>
        <span role="status" className={styles.saved}>
          {isSaved && !hasChanges && 'Saved'}
        </span>
      </div>
    </form>
  )
}

/**
 * Replaces each occurrence of the two placeholders and leaves the rest alone, unknown placeholders
 * included: "work/{stage}/{slug}" becomes "work/06/mvp-implementation".
 */
const previewOf = (pattern: string) =>
  pattern.replaceAll('{stage}', PREVIEW_STAGE.stage).replaceAll('{slug}', PREVIEW_STAGE.slug)

interface ProviderChoiceProps {
  status: ReposStatus
  values: RepositoryDefaults
  onChange: (changed: Partial<RepositoryDefaults>) => void
}

/** The value of each choice is the provider and the owner there: "github:halden", or "ssh:" for the user's own server. */
function ProviderChoice({ status, values, onChange }: ProviderChoiceProps) {
  const choices = choicesOf(status)
  const { provider, cloneProtocol } = values
  // May be missing among the choices, for example after its provider was disconnected. The list
  // then shows its empty option, but the values stay as they are until the user chooses.
  const current = choiceOf(values)

  function choose(choice: string) {
    // "github:halden" gives "github", "ssh:" gives "ssh", and the empty option gives an empty
    // text, which becomes the provider null below.
    const [kind] = choice.split(':', 1)
    // All three values change together. "github:halden" gives the owner "halden"; without an owner
    // it is null, never an empty text. The user's own server forces SSH, and a later change back
    // to GitHub keeps SSH, since only the choice of the server sets the protocol.
    onChange({
      provider: kind === 'github' || kind === 'ssh' ? kind : null,
      owner: (kind === 'github' && choice.slice('github:'.length)) || null,
      cloneProtocol: kind === 'ssh' ? 'ssh' : cloneProtocol,
    })
  }

  return (
    <Field label="Default provider">
      <Select
        icon={provider === 'ssh' ? SquareTerminal : GitHubIcon}
        disabled={choices.length === 0}
        value={choices.some(({ value }) => value === current) ? current : ''}
        onChange={event => choose(event.target.value)}
      >
        <option value="">{choices.length > 0 ? 'Choose a provider…' : 'Connect a provider first'}</option>
        {choices.map(({ value, label }) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </Select>
    </Field>
  )
}

/**
 * The reverse of `choose`, and it has to build the same texts as `choicesOf`, or the current
 * choice isn't found. GitHub without an owner gives "github:", which matches no choice.
 */
function choiceOf({ provider, owner }: RepositoryDefaults): string {
  if (provider === null) return ''
  return provider === 'github' ? `github:${owner ?? ''}` : `${provider}:`
}

function choicesOf({ github, ssh }: ReposStatus) {
  // The user's own account comes first, then the organizations. With the login "ana" and the
  // organization "acme", the values are "github:ana" and "github:acme". A sign-in that isn't valid
  // offers none.
  const owners = github.valid && github.login ? [github.login, ...github.orgs] : []
  return [
    ...owners.map(owner => ({ value: `github:${owner}`, label: `GitHub · ${owner}` })),
    ...(ssh.configured ? [{ value: 'ssh:', label: `Custom (SSH) · ${ssh.host}` }] : []),
  ]
}

interface ToggleProps {
  checked: boolean
  onChange: (checked: boolean) => void
  title: string
  note: ReactNode
}

const Toggle = ({ checked, onChange, title, note }: ToggleProps) => (
  <div className={styles.toggle}>
    <Switch label={title} checked={checked} onChange={onChange} />
    <div>
      <div className={styles.toggleTitle}>{title}</div>
      <p className={styles.note}>{note}</p>
    </div>
  </div>
)
