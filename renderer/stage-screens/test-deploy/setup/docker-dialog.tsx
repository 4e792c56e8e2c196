/** The test environment on a host of one’s own: one container or several, behind a proxy. */
import { SETUP_FIELDS, SETUP_TEXTS, type SetupText } from '../../../../common/deploy-setup'
import { counted, OS, pad2 } from '../../../ui/format'
import { RadioCard, TextEntry } from '../../../ui/kit'
import { ExtraHostsField } from '../../common/deploy/extra-hosts-field'
import { FieldGroup } from '../../common/deploy/field-group'
import { PortsField } from '../../common/deploy/ports-field'
import { SwitchRow, Warning } from '../../common/deploy/text-entry'
import { VariablesField } from '../../common/deploy/variables-field'
import { ComposeFields } from './compose-fields'
import { dockerForm, dockerInput, pickDockerfile, pickService, servicePort } from './docker-form'
import { portsHint } from './ports-hint'
import styles from './setup.module.css'
import { EXAMPLE_ADDRESS, type Service, type SetupDialogProps, SetupFrame, useEdits } from './setup-frame'

export function DockerSetupDialog({ handle, onClose }: SetupDialogProps) {
  const { config, facts, checkout, stage, environment } = handle.state
  const { form, edit, unsaved } = useEdits(dockerForm(handle.state))
  const text = (name: 'hostname' | 'smokePaths' | SetupText) => {
    const { label, note }: { label: string; note?: string } = SETUP_FIELDS[name]
    const onChange = (value: string) => edit({ [name]: value })
    return { label, note, value: form[name], onChange }
  }
  const { isCompose, service } = form
  const { compose, autoHostPorts } = facts
  const own = (isCompose && servicePort(facts, service.trim())) || facts.exposedPort || 3000
  const [first, second] = autoHostPorts
  const placeholders: Partial<Record<SetupText, string>> = {
    forwardHost: facts.host?.address ?? 'test host address',
    dnsTarget: facts.proxyManager?.host ?? 'proxy’s public name or IP',
  }
  return (
    <SetupFrame
      handle={handle}
      onClose={onClose}
      unsaved={unsaved}
      subtitle={`Where stage ${pad2(stage.number)} deploys this project. Kept on ${OS.thisDevice}; the variables stay encrypted (${OS.keychain}).`}
      services={servicesFor(facts)}
      input={dockerInput(form, facts)}
    >
      <TextEntry
        {...text('hostname')}
        autoFocus
        placeholder={EXAMPLE_ADDRESS}
        note="A name in a zone of your Cloudflare account. Nginx Proxy Manager gets a proxy host for it."
      />
      {(compose || config?.composeFile) && (
        <FieldGroup label="Runs as" role="radiogroup">
          <div className={styles.two}>
            <RadioCard
              name="runs-as"
              title={`Compose stack${compose?.services.length ? ` · ${counted(compose.services.length, 'service')}` : ''}`}
              checked={isCompose === true}
              onChange={() => edit(pickService(form, facts, service))}
            />
            <RadioCard
              name="runs-as"
              title="Dockerfile · one container"
              checked={isCompose === false}
              onChange={() => edit(pickDockerfile(form, handle.state))}
            />
          </div>
        </FieldGroup>
      )}
      {isCompose && <ComposeFields form={form} facts={facts} onEdit={edit} />}
      <PortsField
        value={form.ports}
        onChange={ports => edit({ ports: ports.length ? ports : [{ container: '', host: '' }] })}
        placeholder={{ container: String(own), host: first ? `${first}/${second} (auto)` : 'auto' }}
        hint={portsHint(form, facts)}
      />
      <TextEntry
        {...text('smokePaths')}
        placeholder="/ /login"
        note="Each path must answer 200 at the public URL."
      />
      {!isCompose && (
        <TextEntry
          {...text('dockerfile')}
          placeholder={facts.dockerfile ?? 'Dockerfile'}
          note={
            checkout
              ? !facts.dockerfile && (
                  <Warning>
                    No Dockerfile found in {checkout}. Testing’s “Build & run” check can add one.
                  </Warning>
                )
              : isCompose === null &&
                'The repository isn’t on this computer yet. If it has a compose file, the first deployment runs its services.'
          }
        />
      )}
      <div className={styles.two}>
        {SETUP_TEXTS.filter(name => name !== 'dockerfile').map(name => (
          <TextEntry key={name} placeholder={placeholders[name]} {...text(name)} />
        ))}
      </div>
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
        note={
          <>
            Written to the host as a file only its user can read
            {isCompose ? (
              <>
                ; the services built from the repository read it, and it fills $&#123;VAR&#125; in the compose
                file.
                {environment.live &&
                  ` A changed value that a database or another service reads restarts it with the next deployment: ${environment.live.version}, which is live, can’t use it meanwhile.`}
              </>
            ) : (
              <>
                , then passed with <span className={styles.whole}>--env-file</span>.
              </>
            )}
          </>
        }
      />
    </SetupFrame>
  )
}

const servicesFor = ({
  host,
  proxyManager,
  cloudflare,
}: SetupDialogProps['handle']['state']['facts']): Service[] => [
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
    warn: true,
    title: cloudflare ? 'Cloudflare' : 'Cloudflare isn’t authorized',
    detail: cloudflare
      ? 'Creates or updates the DNS record'
      : 'Without it the DNS step only checks that the name already resolves.',
  },
]
