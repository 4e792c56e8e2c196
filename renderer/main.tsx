/** Starts the screens: draws the application into the page. */
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import './ui/kit/tokens.css'
import { App } from './ui/app/app'
import { restWhileAway } from './ui/app/rest'
import { WindowFailure } from './ui/app/window-failure'

// Slows down what moves all the time, as spinners, while nobody is at the window.
restWhileAway()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <WindowFailure>
      <App />
    </WindowFailure>
  </StrictMode>,
)
