// The account pages as the browser gets them. What happens on them is in portal.js.

import { html, raw } from 'hono/html'
import { DOCS_PATH } from '../../addresses'
import { PASSWORD_LENGTH } from '../passwords'

type Html = ReturnType<typeof html>

/** A whole page. `width` is a class of portal.css, for pages that need more room. */
export const page = (title: string, body: Html, width = '') => html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>${title} · Plovin Arbenza</title>
    <link rel="icon" href="data:," />
    <link rel="stylesheet" href="/account/portal.css" />
    <script type="module" src="/account/portal.js"></script>
  </head>
  <body>
    <main class="${width}">
      <p class="brand"><b>Plovin</b> Arbenza</p>
      ${body}
      <noscript><p class="alert">These pages need JavaScript.</p></noscript>
    </main>
  </body>
</html>`

/** Where portal.js shows a failure. */
const alert = raw('<p class="alert" role="alert" hidden></p>')

const field = (label: string, name: string, attributes: string) => html`
  <label>${label}<input name="${name}" ${raw(attributes)} required /></label>`

const newPassword = field(
  'New password',
  'password',
  `type="password" autocomplete="new-password" minlength="${PASSWORD_LENGTH.min}" maxlength="${PASSWORD_LENGTH.max}"`,
)

/**
 * The forms that a page begins with when it needs to know who is
 * there: email and password, then the code from their mail if the account asks for one.
 */
const signInForms = html`
  <form id="sign-in">
    <h1>Sign in</h1>
    <p class="lead">Use the email and password of your Plovin Arbenza account.</p>
    ${alert}
    ${field('Email', 'email', 'type="email" autocomplete="username" autofocus')}
    ${field('Password', 'password', 'type="password" autocomplete="current-password"')}
    <button class="primary">Sign in</button>
  </form>
  <form id="code" hidden>
    <h1>Two-factor check</h1>
    <p class="lead">Enter the 6-digit code that we sent to your email.</p>
    ${alert}
    ${field('Code', 'code', 'inputmode="numeric" autocomplete="one-time-code" pattern="[0-9]{6}" maxlength="6"')}
    <button class="primary">Continue</button>
  </form>`

const passkeySection = html`
  <h2>Passkeys</h2>
  <p>Sign in with your fingerprint, your face or a security key in place of your password.</p>
  <ul id="passkeys"></ul>
  <button class="primary" id="add-passkey">Add a passkey</button>`

/** With `hasPasskeys`, people can add passkeys here. They can't where the application accepts none from this server. */
export const accountPage = ({ hasPasskeys }: { hasPasskeys: boolean }) =>
  page(
    'Your account',
    html`${signInForms}
      <section id="inside" hidden>
        <h1>Your account</h1>
        <p class="lead" id="who"></p>
        ${alert}
        <form id="name" class="row">
          ${field('Your name', 'displayName', 'autocomplete="name" maxlength="100"')}
          <button>Save</button>
        </form>
        ${hasPasskeys ? passkeySection : ''}
        <section id="two-factor" hidden>
          <h2>Two-factor codes</h2>
          <p>After your password, a code from your email is asked for.</p>
          <button id="switch-two-factor"></button>
        </section>
      </section>`,
  )

export const passkeyPage = () =>
  page(
    'Sign in with a passkey',
    html`<h1>Sign in with a passkey</h1>
      <p class="lead">Your device asks you to confirm. Then you are back in Plovin Arbenza.</p>
      ${alert}
      <button class="primary" id="use-passkey" autofocus>Use a passkey</button>
      <button class="quiet" id="cancel">Cancel</button>`,
  )

/** Where a one-time link leads. `email` null: it is for the very first account, whose owner gives the address here. */
export const passwordPage = (
  email: string | null,
  { hasPasskeys, isTeamServer }: { hasPasskeys: boolean; isTeamServer: boolean },
) =>
  page(
    'Choose a password',
    html`<form id="choose">
        <h1>${email ? 'Choose a password' : 'Make the first account'}</h1>
        <p class="lead">
          ${email ? html`For <b>${email}</b>. ` : 'You can create the workspace with it and invite everybody else. '}Use
          at least ${PASSWORD_LENGTH.min} characters.
        </p>
        ${alert}
        ${
          email
            ? html`<input name="email" value="${email}" autocomplete="username" hidden />`
            : field('Email', 'email', 'type="email" autocomplete="username" autofocus')
        }
        ${newPassword}
        <button class="primary">Save password</button>
      </form>
      <section id="done" hidden>
        <h1>Your password is saved</h1>
        <p class="lead">Close this page and sign in to Plovin Arbenza with it.</p>
        <p id="ended" hidden>
          Whoever was signed in with the old one is signed out, your passkeys are removed, and other programs have to be
          connected again.
        </p>
        ${isTeamServer ? html`<p>New here? First <a href="${DOCS_PATH}#connect">connect the application to this server</a>.</p>` : ''}
        ${hasPasskeys ? html`<p>You can also <a href="/account">add a passkey</a> now.</p>` : ''}
      </section>`,
  )

/** Asks whether another program may use this server in the user's name. */
export const allowPage = (programName: string) =>
  page(
    'Connect',
    html`${signInForms}
      <section id="inside" hidden>
        <h1>Connect “${programName}”?</h1>
        <p class="lead" id="who"></p>
        ${alert}
        <p>It may use this server’s tools in your name, until you disconnect it.</p>
        <button class="primary" id="allow">Connect</button>
        <button class="quiet" id="refuse">Cancel</button>
      </section>`,
  )

export const messagePage = (heading: string, text: string) =>
  page(heading, html`<h1>${heading}</h1><p class="lead">${text}</p>`)
