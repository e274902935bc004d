/*
 * Lets the user list ports of this computer and shows for each whether a web server answers there.
 * The list lives in a store outside the components, so it survives closing the panel but not
 * reloading the page. NewPort adds entries, and each PortRow polls its own address and can remove
 * its entry.
 */
import { useEffect, useState, type FormEvent } from 'react'
import { create } from 'zustand'
import { Button, IconButton } from '../../controls/buttons/Button'
import { TextField } from '../../controls/Fields'
import { openAddress } from '../../controls/files/openOutside'
import './panels.css'

interface PortEntry {
  port: number
  name: string
}

const usePorts = create<{ ports: PortEntry[] }>()(() => ({ ports: [] }))

export function PortsPanel() {
  const ports = usePorts(({ ports }) => ports)
  return (
    <div className="ports-panel">
      <NewPort />
      {ports.length === 0 && (
        <p className="panel-empty">添加开发服务器的端口，在这里看它是否在运行，并打开它的网页。</p>
      )}
      <ul>
        {ports.map((entry) => (
          <PortRow key={entry.port} {...entry} />
        ))}
      </ul>
    </div>
  )
}

function PortRow({ port, name }: PortEntry) {
  const address = `http://localhost:${port}/`
  // Undefined until the first check has ended. The row then shows no status text, and its button
  // for opening the page stays disabled.
  const isAnswering = useIsServerRunning(address)
  return (
    <li>
      <i aria-hidden>{isAnswering ? '●' : '○'}</i>
      <span>{name}</span>
      <code>{port}</code>
      <small>{isAnswering === undefined ? '' : isAnswering ? '运行中' : '没有响应'}</small>
      <IconButton
        icon="ExternalLink"
        size={14}
        label="在浏览器中打开"
        disabled={!isAnswering}
        onClick={() => openAddress(address)}
      />
      <IconButton icon="X" size={14} label="移除" onClick={() => remove(port)} />
    </li>
  )
}

/**
 * Both the pause between checks and the time limit of a request, so an unanswered request is given
 * up at about the time the next one starts.
 */
const CHECK_INTERVAL_MS = 3000

/** Returns whether a web server responds at the address; undefined until that is known. */
function useIsServerRunning(address: string): boolean | undefined {
  const [isAnswering, setAnswering] = useState<boolean>()
  useEffect(() => {
    const check = () => {
      const request = {
        method: 'HEAD',
        mode: 'no-cors',
        signal: AbortSignal.timeout(CHECK_INTERVAL_MS),
      } as const
      // With no-cors the answer cannot be read, but any answer fulfils the promise, even a 404 or
      // 500. Only a failed connection or the time limit counts as no response.
      fetch(address, request).then(
        () => setAnswering(true),
        () => setAnswering(false),
      )
    }
    // The interval first fires after three seconds, so one check is made at once.
    check()
    const timer = setInterval(check, CHECK_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [address])
  return isAnswering
}

function NewPort() {
  const [port, setPort] = useState('')
  const [name, setName] = useState('')
  const add = (event: FormEvent) => {
    event.preventDefault()
    const number = Number.parseInt(port, 10)
    // Written as a negation so that NaN, the result for text without a number, is rejected too.
    // The form has noValidate, so this check alone enforces the range.
    if (!(number >= 1 && number <= 65535)) return
    const entry = { port: number, name: name || `端口 ${number}` }
    // A port is listed once, as it is also the key of its row. Adding 3000 to 3000 and 5173 gives
    // 5173 and 3000, with the new name.
    usePorts.setState(({ ports }) => ({ ports: [...ports.filter(({ port }) => port !== number), entry] }))
    setPort('')
    setName('')
  }
  return (
    <form onSubmit={add} noValidate>
      <TextField
        type="number"
        min={1}
        max={65535}
        placeholder="端口号"
        aria-label="端口号"
        value={port}
        onChange={setPort}
      />
      <TextField placeholder="名称（可选）" aria-label="名称（可选）" value={name} onChange={setName} />
      <Button type="submit" disabled={port === ''}>
        添加
      </Button>
    </form>
  )
}

const remove = (port: number) =>
  usePorts.setState(({ ports }) => ({ ports: ports.filter((entry) => entry.port !== port) }))
