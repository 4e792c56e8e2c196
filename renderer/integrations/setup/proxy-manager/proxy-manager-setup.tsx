/** The panel for Nginx Proxy Manager: a login to the user's instance, and an MCP server for agents. */
import { useState } from 'react'
import type { ConnectorStatus, ProxyManager } from '../../../../common/connections'
import { counted } from '../../../ui/format'
import { isUsable } from '../mcp/words'
import type { McpPanelProps } from '../panel'
import {
  BreakableText,
  ChangeLink,
  CheckAgain,
  ConnectButton,
  connectStep,
  Note,
  Step,
  Steps,
  type StepWords,
  withoutScheme,
} from '../pieces'
import { LoginForm } from './login-form'

/**
 * Shows the steps for the login, the MCP server and the connection, and below them either the
 * login form or the buttons for the next action. The steps are worded from the manager in the
 * tool's status, and what stands below them also depends on whether the user is editing. Saving
 * ends the editing, and the panel then follows the status again.
 */
export function ProxyManagerSetup(props: McpPanelProps) {
  const { name, connected, tool, status } = props
  // Only covers a form that the user opened; the form also appears without it when there is no
  // address or the login is refused.
  const [isEditing, setIsEditing] = useState(false)
  const manager = status.proxyManager
  // Stands after useState, because hooks must not be skipped on some renders.
  if (!manager) return null

  // Without a program its step is left out, and the connect step moves from number 3 to 2.
  const { url, access, program } = manager
  // Goes to the connect step and also picks the button below: check again while not ready, connect
  // once ready and not yet connected.
  const ready = isUsable(status)
  // Missing access counts as a refusal only when no check is running. Otherwise the form would
  // appear during a check whose result is still open.
  const isLoginRefused = !access && !tool.checking
  // The form can be cancelled only if the user opened it and there is access; in the other cases
  // closing it would bring it straight back, or leave nothing to return to.
  const showsForm = isEditing || !url || isLoginRefused
  return (
    <>
      <Steps>
        <Step n={1} {...loginStep(manager)} />
        {program && <Step n={2} {...programStep(program, status.server)} />}
        <Step n={program ? 3 : 2} {...connectStep({ ...props, ready })} />
      </Steps>
      {showsForm ? (
        <LoginForm
          saved={manager}
          tool={tool}
          focused={isEditing || !url}
          onClose={isEditing && access ? () => setIsEditing(false) : undefined}
          onSaved={() => setIsEditing(false)}
        />
      ) : (
        access && (
          <>
            {!ready && <CheckAgain tool={tool} />}
            {ready && !connected && <ConnectButton name={name} tool={tool} />}
            <ChangeLink tool={tool} onClick={() => setIsEditing(true)}>
              Change the instance or login
            </ChangeLink>
          </>
        )
      )}
    </>
  )
}

/**
 * The cases build on each other: no address asks for a sign-in, an address without access shows
 * the login error, and only with access are the version and the user's rights known.
 */
function loginStep({ url, email, access, loginError }: ProxyManager): StepWords {
  if (!url) {
    return {
      state: 'todo',
      title: 'Sign in to your Nginx Proxy Manager',
      detail: 'Plovin reaches it with a user’s email and password.',
    }
  }
  const address = withoutScheme(url)
  if (!access) {
    return {
      state: 'warn',
      title: 'The login needs attention',
      detail: (
        <>
          <BreakableText text={`${address} · ${email}`} />
          {loginError && <Note tone="warning">{loginError}</Note>}
        </>
      ),
    }
  }
  const { version, user, admin, missing, seesOnlyOwn } = access
  // One missing permission is enough for a warning, though the login itself worked. The remarks
  // about own items and administrators leave the state as it is.
  return {
    state: missing.length ? 'warn' : 'done',
    title: `Nginx Proxy Manager ${version}`,
    detail: (
      <>
        <BreakableText text={address} />
        <p>
          Signed in as {user} · {admin ? 'administrator' : 'user'}
        </p>
        {missing.length > 0 && (
          <Note tone="warning">
            Can’t manage {missing.join(' or ')}, which stage 08 needs. Give this user “Manage” for both in
            Nginx Proxy Manager.
          </Note>
        )}
        {seesOnlyOwn && (
          <p>
            Sees only their own items. To deploy to a name that has a proxy host already, let them see all
            (Users → Permissions → Item Visibility).
          </p>
        )}
        {admin && (
          <p>
            Administrators can also manage users and settings. A dedicated user with “Manage” on Proxy Hosts
            and SSL Certificates is safer.
          </p>
        )}
      </>
    ),
  }
}

/** The MCP server that lets agents see the proxy. Stages work without it, so it never blocks the next step. */
function programStep(
  { path, error, hosts }: NonNullable<ProxyManager['program']>,
  server: ConnectorStatus['server'],
): StepWords {
  // Absent facts are falsy and filtered out before joining, so no stray separator remains. The
  // test is on hosts, not on its numbers, so a count of 0 is still listed.
  const facts = [
    server && `${server.name} ${server.version}`,
    hosts && counted(hosts.proxy, 'proxy host'),
    hosts && counted(hosts.redirection, 'redirection'),
  ]
  // An error changes the state and title, but the path and any known facts stay visible beside it.
  return {
    state: error ? 'warn' : 'done',
    title: error ? 'The MCP server needs attention' : 'MCP server answering',
    detail: (
      <>
        <BreakableText text={path} />
        <p>{facts.filter(Boolean).join(' · ')}</p>
        {error && <Note tone="warning">{error}</Note>}
      </>
    ),
  }
}
