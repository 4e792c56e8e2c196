/** The dialog for production’s setup: its address, ports and variables, and whatever else the way of deploying needs. */
import { useState } from 'react'
import type { DeployRoute } from '../../../../main/deploy/records'
import { useKeepsSecrets } from '../../../ui/data'
import { KeychainNeeded } from '../../../ui/frame/notices/keychain-needed'
import { TextEntry } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import { ExtraHostsField } from '../../common/deploy/extra-hosts-field'
import { SwitchRow } from '../../common/deploy/fields'
import { PortsField } from '../../common/deploy/ports-field'
import type { ReleaseDialogProps } from '../dialogs/deploy-dialog'
import { type ProductionForm, productionForm, productionInput } from './production-form'
import { ProductionVariables } from './production-variables'

/** " (test.example.com)", or nothing when there is no text. */
const inBrackets = (text: string | null) => (text ? ` (${text})` : '')

/** `test`: the address of the test environment, or null. */
const SUBTITLE: Record<DeployRoute, (test: string | null) => string> = {
  // With "test.example.com" the host is followed by " (test.example.com)"; with null the brackets
  // are left out and the sentence still reads on.
  docker: test =>
    `Where the release answers. The Docker host is the test environment’s${inBrackets(test)}; its variables go to production adapted, plus the ones set here.`,
  // Here the brackets follow the team and project, as this route has no Docker host to name.
  vercel: test =>
    `Where the release answers. The Vercel team and project are the test environment’s${inBrackets(test)}, its variables adapted to production plus the ones set here; the name points at Vercel.`,
  // The inner `&&` keeps null as null. Without it, the text would never be empty and the brackets
  // would show "test: null".
  github_actions: test =>
    `Where the release answers. GitHub Actions runs the production workflow; the name points at the URL it published${inBrackets(test && `test: ${test}`)}.`,
}

/** `pair`: the two host ports between which versions alternate, as "3100 or 3101". */
const portsHint = (pair: string) =>
  `Container → host, one host port each. The first row is the app’s: Nginx Proxy Manager forwards the public name to its host port. Its host port blank picks ${pair}, where versions take turns with no downtime; set, every row is published as typed and the live version stops while the new one starts on the same ports. The proxy must reach them (a firewall in front of the host may open only some), and they can’t be the test environment’s.`

/**
 * The setup is turned into form values once, edited as a copy in this component, and turned back
 * by `productionInput` when saved. Nothing reaches `handle` before that, so closing the dialog
 * drops the edits, names marked for removal included.
 */
export function SetupDialog({ handle, onClose }: ReleaseDialogProps) {
  const { config, route, testHostname, variables } = handle.state
  // Made only on the first render and never replaced, as there is no setter. If the state is
  // loaded again while the dialog is open, neither the typed values nor the basis for `unsaved`
  // change.
  const [initialForm] = useState(() => productionForm(config))
  // Starts as the same object as `initialForm`, so an untouched dialog has nothing unsaved. Edits
  // have to make a new object, or they would change the basis of the comparison as well.
  const [form, setForm] = useState(initialForm)
  // Merges into the latest form and not the one of this render, so that two edits in a row don’t
  // undo each other. Fields that `change` doesn’t name stay as they are.
  const edit = (change: Partial<ProductionForm>) => setForm(last => ({ ...last, ...change }))
  // Value and handler for a plain text field, to be spread into a TextEntry. The keys are listed
  // one by one because the other fields hold lists or a switch, or have a component of their own.
  const textField = (key: 'hostname' | 'dnsTarget' | 'smokePaths' | 'migrationCommand') => ({
    value: form[key],
    // The brackets make the value of `key` the name of the field: for "hostname" this is an edit
    // of `hostname`.
    onChange: (value: string) => edit({ [key]: value }),
  })

  // Has to agree with the same test in `productionInput`: a field shown for another route would be
  // typed in and then left out or emptied on saving.
  const isOnHost = route === 'docker'
  // Without a place to keep secrets, saving is disabled for every route, even if no variable was
  // typed. KeychainNeeded stands at the top of the dialog for that case.
  const keepsSecrets = useKeepsSecrets()
  // `unsaved` compares the contents as text, so typing something and taking it back counts as no
  // change. The address is the one field that must not be blank. Before the first setup there is
  // no pair of ports to name, so the hint says "a pair"; with 3100 and 3101 it says "3100 or
  // 3101", and the placeholder shows "3100 (auto)".
  return (
    <ActionDialog
      title="Production environment"
      subtitle={SUBTITLE[route](testHostname)}
      width={520}
      labels={['Save', 'Saving…']}
      disabled={!form.hostname.trim() || !keepsSecrets}
      unsaved={JSON.stringify(form) !== JSON.stringify(initialForm)}
      run={() => handle.saveSetup(productionInput(form, route))}
      onClose={onClose}
    >
      <KeychainNeeded />
      <TextEntry
        label="Production address"
        note="The public name"
        autoFocus
        placeholder="shop.example.com"
        {...textField('hostname')}
      />
      {isOnHost && (
        <>
          <TextEntry
            label="DNS target"
            note="Nginx Proxy Manager’s public address · blank: the test environment’s"
            placeholder={config?.defaultDnsTarget ?? 'Nginx Proxy Manager’s public address'}
            {...textField('dnsTarget')}
          />
          <PortsField
            value={form.ports}
            onChange={ports => edit({ ports })}
            placeholder={{
              container: String(config?.containerPort ?? 3000),
              host: config ? `${config.autoHostPorts[0]} (auto)` : 'auto',
            }}
            hint={portsHint(config?.autoHostPorts.join(' or ') ?? 'a pair')}
          />
        </>
      )}
      <TextEntry
        label="Smoke paths"
        note="Each must answer 2xx"
        placeholder="/health /"
        {...textField('smokePaths')}
      />
      {route !== 'github_actions' && (
        <ProductionVariables
          view={variables}
          removed={form.envRemove}
          onRemove={name => edit({ envRemove: [...form.envRemove, name] })}
          value={form.env}
          onChange={env => edit({ env })}
          note={
            isOnHost
              ? 'Written to the Docker host as a file only its user can read, then passed with --env-file.'
              : 'Set on the Vercel project as encrypted Production variables before each release.'
          }
        />
      )}
      {isOnHost && (
        <>
          <TextEntry
            label="Migration command"
            note="Runs in the new image before the switch"
            placeholder="npm run migrate (blank: none)"
            {...textField('migrationCommand')}
          />
          <ExtraHostsField
            value={form.extraHosts}
            onChange={extraHosts => edit({ extraHosts })}
            hint="Names the container should resolve, as hostname → IP (or host-gateway for the production host). Independent of the test environment."
          />
          <SwitchRow
            label="Serve through Cloudflare’s proxy"
            note="HTTPS at Cloudflare’s edge"
            checked={form.proxied}
            onChange={proxied => edit({ proxied })}
          />
        </>
      )}
    </ActionDialog>
  )
}
