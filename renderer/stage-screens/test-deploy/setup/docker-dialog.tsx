/** The setup of a test environment on the user's own host: one container or several, behind a proxy. */
import type { ReactNode } from 'react'
import { SETUP_FIELDS, SETUP_TEXTS, type SetupText } from '../../../../common/deploy-setup'
import type { DeployFacts, Stage08View } from '../../../../main/stages/test-deploy/records'
import { counted, OS, pad2 } from '../../../ui/format'
import { RadioCard, TextEntry } from '../../../ui/kit'
import { ExtraHostsField } from '../../common/deploy/extra-hosts-field'
import { FieldGroup } from '../../common/deploy/field-group'
import { SwitchRow, Warning } from '../../common/deploy/fields'
import { PortsField } from '../../common/deploy/ports-field'
import { VariablesField } from '../../common/deploy/variables-field'
import { ComposeFields } from './compose-fields'
import {
  type DockerForm,
  dockerForm,
  dockerInput,
  pickDockerfile,
  pickService,
  servicePort,
} from './docker-form'
import { portsHint } from './ports-hint'
import styles from './setup.module.css'
import { EXAMPLE_ADDRESS, type Service, type SetupDialogProps, SetupFrame, useEdits } from './setup-frame'

/**
 * The parts of the dialog share these props, so each can read the facts and change any field of
 * the form.
 */
interface DockerFieldsProps {
  state: Stage08View
  form: DockerForm
  onEdit: (change: Partial<DockerForm>) => void
}

/**
 * Lays out the form of the test host. Which fields show depends on isCompose: true brings the
 * fields of the compose file, and false or null the Dockerfile's. The choice between the two shows
 * only if a compose file was found or saved.
 */
export function DockerSetupDialog({ handle, onClose }: SetupDialogProps) {
  const { state } = handle
  const { config, facts, stage } = state
  // The starting form is built again on each render. A field that nobody has touched therefore
  // follows newly found facts or a newly saved setup, while what was typed stays on top.
  const { form, edit, edits } = useEdits(state.projectId, dockerForm(state))
  const fields: DockerFieldsProps = { state, form, onEdit: edit }
  // The input is null while the address or the first container port is empty, or while a compose
  // stack lacks its file or service. A missing service of the environment, such as the test host,
  // doesn't make it null.
  return (
    <SetupFrame
      handle={handle}
      onClose={onClose}
      edits={edits}
      subtitle={`Where stage ${pad2(stage.number)} deploys this project. Kept on ${OS.thisDevice}; the variables stay encrypted (${OS.keychain}).`}
      services={servicesFor(facts)}
      input={dockerInput(form, facts)}
    >
      <TextEntry
        {...textEntryProps('hostname', fields)}
        autoFocus
        placeholder={EXAMPLE_ADDRESS}
        note="A name in a zone of your Cloudflare account. Nginx Proxy Manager gets a proxy host for it."
      />
      {(facts.compose || config?.composeFile) && <RunsAsField {...fields} />}
      {form.isCompose && <ComposeFields form={form} facts={facts} onEdit={edit} />}
      <ContainerPorts {...fields} />
      <TextEntry
        {...textEntryProps('smokePaths', fields)}
        placeholder="/ /login"
        note="Each path must answer 200 at the public URL."
      />
      {!form.isCompose && (
        <TextEntry
          {...textEntryProps('dockerfile', fields)}
          placeholder={facts.dockerfile ?? 'Dockerfile'}
          note={dockerfileNote(state, form)}
        />
      )}
      <FurtherTexts {...fields} />
      <ExtraHostsField
        value={form.extraHosts}
        onChange={extraHosts => edit({ extraHosts })}
        hint="Names the container should resolve, as hostname → IP (or host-gateway for the test host). Docker writes them into /etc/hosts."
      />
      <SwitchRow
        label="Proxy through Cloudflare"
        note="HTTPS at Cloudflare’s edge. When its SSL mode is Full/Strict, Plovin issues Nginx Proxy Manager’s certificate (Let’s Encrypt)."
        checked={form.proxied}
        onChange={proxied => edit({ proxied })}
      />
      <SwitchRow
        label="Build on the test host"
        note={`Only the commit’s files travel (a few MB, not the images); the host builds natively and keeps its cache. Off: ${OS.thisDevice} builds and sends the images.`}
        checked={form.buildsOnHost}
        onChange={buildsOnHost => edit({ buildsOnHost })}
      />
      <VariablesField
        label="Container variables"
        stored={config?.envKeys ?? []}
        example={facts.envExample}
        editEnv={form.editEnv}
        env={form.env}
        onEdit={edit}
        note={<VariablesNote {...fields} />}
      />
    </SetupFrame>
  )
}

/** What a one-line field of the setup needs: its label and note, its value, and what typing does. */
function textEntryProps(name: 'hostname' | 'smokePaths' | SetupText, { form, onEdit }: DockerFieldsProps) {
  // The annotation makes the note optional for whichever field is asked for. A caller that sets
  // its own note puts it after the spread, where it replaces this one.
  const { label, note }: { label: string; note?: string } = SETUP_FIELDS[name]
  // The computed key changes one field: typing "a" into the address calls onEdit with a hostname
  // of "a" and nothing else.
  return { label, note, value: form[name], onChange: (value: string) => onEdit({ [name]: value }) }
}

/** The choice between the services of a compose file and a single container. */
function RunsAsField({ state, form, onEdit }: DockerFieldsProps) {
  // While isCompose is null, neither card is checked, because both compare strictly with true or
  // false.
  const { isCompose, service } = form
  // Undefined without a compose file, and 0 when it has no readable services. Either way the title
  // leaves out the count.
  const serviceCount = state.facts.compose?.services.length
  // The cards don't just set isCompose. pickService and pickDockerfile also put the matching port
  // in the first row, which would otherwise keep the port of the other way to run.
  return (
    <FieldGroup label="Runs as" role="radiogroup">
      <div className={styles.two}>
        <RadioCard
          name="runs-as"
          title={serviceCount ? `Compose stack · ${counted(serviceCount, 'service')}` : 'Compose stack'}
          checked={isCompose === true}
          onChange={() => onEdit(pickService(form, state.facts, service))}
        />
        <RadioCard
          name="runs-as"
          title="Dockerfile · one container"
          checked={isCompose === false}
          onChange={() => onEdit(pickDockerfile(form, state))}
        />
      </div>
    </FieldGroup>
  )
}

/**
 * Finds the examples for the empty port fields. They are placeholders and aren't saved: a blank
 * first container port still makes dockerInput return null.
 */
function ContainerPorts({ state: { facts }, form, onEdit }: DockerFieldsProps) {
  const portOfService = form.isCompose ? servicePort(facts, form.service.trim()) : undefined
  // The service's port comes first, then the one that the Dockerfile exposes. If the compose file
  // gives web 8080 and the Dockerfile exposes 5000, a stack shows 8080 and a single container
  // 5000. With neither, it is 3000.
  const container = portOfService || facts.exposedPort || 3000
  // Where the user chooses no port of the host, the versions change between these two.
  const [first, second] = facts.autoHostPorts
  // Removing the last row would leave an empty list, but the form needs at least one row, whose
  // first is the application's port. A blank row takes its place.
  return (
    <PortsField
      value={form.ports}
      onChange={ports => onEdit({ ports: ports.length ? ports : [{ container: '', host: '' }] })}
      placeholder={{ container: String(container), host: first ? `${first}/${second} (auto)` : 'auto' }}
      hint={portsHint(form, facts)}
    />
  )
}

/** Says when no Dockerfile was found, or when nobody could look for one yet. */
function dockerfileNote({ checkout, facts }: Stage08View, { isCompose }: DockerForm): ReactNode {
  // Only a checkout can tell that the Dockerfile is missing. Without one, a null in the facts
  // means nothing, so the warning must stay inside this branch.
  if (checkout) {
    if (facts.dockerfile) return null
    return <Warning>No Dockerfile found in {checkout}. Testing’s “Build & run” check can add one.</Warning>
  }
  // Null: nobody has chosen yet between a compose file and the Dockerfile.
  if (isCompose !== null) return null
  // Reached without a checkout and while isCompose is still null, as dockerForm leaves it when a
  // first setup has no compose file to read.
  return 'The repository isn’t on this computer yet. If it has a compose file, the first deployment runs its services.'
}

/** The one-line fields that have no place of their own in the dialog. */
function FurtherTexts(fields: DockerFieldsProps) {
  // Either can be null while it isn't connected. The placeholders then describe the value in words
  // instead of showing the real address.
  const { host, proxyManager } = fields.state.facts
  // Partial, because a field of SETUP_TEXTS without an entry here simply gets no placeholder.
  const placeholders: Partial<Record<SetupText, string>> = {
    forwardHost: host?.address ?? 'test host address',
    dnsTarget: proxyManager?.host ?? 'proxy’s public name or IP',
  }
  // The Dockerfile is left out because the dialog shows it itself, with its own note and not for a
  // compose stack. Another name added to SETUP_TEXTS appears here without further work.
  return (
    <div className={styles.two}>
      {SETUP_TEXTS.filter(name => name !== 'dockerfile').map(name => (
        <TextEntry key={name} placeholder={placeholders[name]} {...textEntryProps(name, fields)} />
      ))}
    </div>
  )
}

/** Where the variables are kept on the host, and who reads them there. */
function VariablesNote({ state, form }: DockerFieldsProps) {
  // Matters to a compose stack alone: the sentence about restarts is added when a version is live
  // that a changed value could disturb.
  const { live } = state.environment
  // The first words are shared and each branch completes the sentence, so it brings its own
  // punctuation. The braces around VAR are written as character references, since JSX would read
  // bare ones as an expression.
  return (
    <>
      Written to the host as a file only its user can read
      {form.isCompose ? (
        <>
          ; the services built from the repository read it, and it fills $&#123;VAR&#125; in the compose file.
          {live &&
            ` A changed value that a database or another service reads restarts it with the next deployment: ${live.version}, which is live, can’t use it meanwhile.`}
        </>
      ) : (
        <>
          , then passed with <span className={styles.whole}>--env-file</span>.
        </>
      )}
    </>
  )
}

/**
 * Host and proxy manager count as connected when their facts aren't null, whereas Cloudflare's
 * fact is a plain boolean. A service that isn't connected shows what to do in place of what it
 * does. Its toolId is also what the link to Integrations opens.
 */
const servicesFor = ({ host, proxyManager, cloudflare }: DeployFacts): Service[] => [
  {
    toolId: 'docker',
    ok: host !== null,
    title: host ? 'Test host' : 'Add the test host',
    detail: host
      ? `${host.label} · images go over SSH, no registry`
      : 'Integrations → Docker → remote host (SSH). The container runs there.',
  },
  {
    toolId: 'nginx_proxy_manager',
    ok: proxyManager !== null,
    title: proxyManager ? 'Nginx Proxy Manager' : 'Sign in to Nginx Proxy Manager',
    detail: proxyManager
      ? `${proxyManager.url} · routes the name to the container`
      : 'Integrations → Nginx Proxy Manager. It routes the test name to the container.',
  },
  {
    toolId: 'cloudflare',
    ok: cloudflare,
    // The deployment can do without it.
    warn: true,
    title: cloudflare ? 'Cloudflare' : 'Cloudflare isn’t authorized',
    detail: cloudflare
      ? 'Creates or updates the DNS record'
      : 'Without it the DNS step only checks that the name already resolves.',
  },
]
