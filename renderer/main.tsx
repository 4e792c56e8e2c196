import { StrictMode, useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import './ui/kit/tokens.css'

function Start() {
  const [info, setInfo] = useState('')
  useEffect(() => {
    window.plovin?.getAppInfo().then(({ name, version, platform }) => setInfo(`${name} ${version}, ${platform}`))
  }, [])
  return <h1>{info}</h1>
}

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Start />
  </StrictMode>,
)
