// The page behind "Docs": what a newcomer needs to know, and where their account is.

import { Hono } from 'hono'
import { html } from 'hono/html'
import { page } from './accounts/portal/pages'
import { DOCS_PATH } from './addresses'
import { type House, portalAddress } from './house'

/**
 * Each entry is a name and what the stage leaves behind, and `docsApp` turns each into one item of
 * a numbered list, so the order here is the order newcomers read. The first entry becomes an item
 * with “Premise” in the `stage` span and its description in the `result` span. The lead paragraph
 * says “ten stages” in words, so adding or removing an entry means changing that sentence too.
 */
const STAGES = [
  ['Premise', 'a conversation about the idea, and a written specification'],
  ['Features', 'what the product does, each feature with its decisions'],
  ['Visual identity', 'a logo and a style guide'],
  ['Screen flow', 'the screens, in your design tool'],
  ['Phase breakdown', 'the plan of the build, phase by phase'],
  ['Implementation', 'the code, one pull request a phase'],
  ['Testing', 'checks, scans and a review'],
  ['Test deployment', 'the product on a test address'],
  ['Validation', 'every requirement tried out there'],
  ['Production', 'the release'],
]

/**
 * Shown when `house.embedded` is true. It needs nothing from the house, so it is built once when
 * the module loads, whereas `connecting` is a function because it has to print the address of the
 * particular server.
 */
const ownServer = html`<h2>A team</h2>
  <p>
    A workspace that the application keeps itself lives on one computer. Several people share a server: on a machine
    that all of them can reach, run “npm run services” in a copy of the application’s sources. Set PLOVIN_SERVICES_ADDRESS
    to the address at which the others find it; services/README.md has the rest. It prints how everybody
    starts the application.
  </p>
  <p>Were you invited to a team? Your invite leads to the page with its settings.</p>`

/** Anybody may read this address: every package of the application holds it too. */
const connecting = ({ address }: House) => html`<h2 id="connect">Connect the application to this server</h2>
  <p>
    A package from your team is connected already: ask whoever invited you for it. In a copy of the sources, start the
    application with this server’s address:
  </p>
  <pre>PLOVIN_SERVICES_ADDRESS=${address} npm start</pre>
  <p>In PowerShell:</p>
  <pre>$env:PLOVIN_SERVICES_ADDRESS="${address}"; npm start</pre>`

/**
 * Builds the page anew for each GET of `DOCS_PATH`, from the `house` given here. `house.embedded`
 * picks one of two sections: how to set up a shared server, or the commands that connect to this
 * one. Hono's `html` escapes plain strings put into it but inserts the results of nested `html`
 * templates as markup, which is why the list items and sections are templates themselves. The
 * handler asks for no sign-in, so nothing private to a person or team may be added to the text.
 */
export function docsApp(house: House): Hono {
  const app = new Hono()
  app.get(DOCS_PATH, c =>
    c.html(
      page(
        'How it works',
        html`<section><h1>How it works</h1>
          <p class="lead">
            Plovin Arbenza takes a product from an idea to production in ten stages. Agents do the work on your own
            computer. You watch, answer their questions and approve: nothing moves on before.
          </p>
          <ol>
            ${STAGES.map(([name, result]) => html`<li><span class="stage">${name}</span><span class="result">${result}</span></li>`)}
          </ol>
          <h2>To begin</h2>
          <p>
            Connect an agent and GitHub under Integrations. The first stage needs VASK, which comes with the application, and
            Claude Code; Codex, Gemini CLI or OpenCode can stand in for it. Create a project and start it.
          </p>
          <h2>GitHub</h2>
          <p>
            GitHub is connected through an OAuth app that is yours. On GitHub: Settings → Developer settings → OAuth Apps →
            New OAuth App. Any homepage and callback address will do. Tick “Enable Device Flow”, copy the client ID, and
            enter it under Settings → Repository providers.
          </p>
          <h2>AI models</h2>
          <p>
            Agents bring the models of your own account with them. OpenCode can also use Ollama on your computer, or the
            models that your team’s server offers: whoever runs it names them with PLOVIN_MODELS_URL.
          </p>
          <h2>The keyring, on Linux</h2>
          <p>
            Sign-ins, passwords and variables are kept encrypted by the system’s keyring. Without one you stay connected
            until you quit, and passwords can’t be kept: install GNOME Keyring or KWallet.
          </p>
          ${house.embedded ? ownServer : connecting(house)}
          <h2>Your account</h2>
          <p>
            “Forgot password?” on the sign-in screen brings you a link that works once. Your name and your passkeys are
            on the <a href="${portalAddress(house)}/account">account page</a>.
          </p></section>`,
        'wide',
      ),
    ),
  )
  // One route is registered, so by itself this app answers other paths with Hono's 404.
  return app
}
