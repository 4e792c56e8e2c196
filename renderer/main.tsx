import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import './ui/kit/tokens.css'
import { App } from './ui/app/app'
import { restWhileAway } from './ui/app/rest'

restWhileAway()
createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <App />
  </StrictMode>,
)
