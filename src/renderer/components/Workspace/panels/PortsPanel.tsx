/*
 * Shows a list of port numbers with names, and a form that adds to it. The list lives in a store
 * at module level, so it outlasts the panel, while what is half typed in the form is local state
 * and goes with it. The form and the remove button both change the store, and the panel renders
 * again from there.
 */
import { useState, type FormEvent } from 'react'
import { create } from 'zustand'
import { Button, IconButton } from '../../controls/buttons/Button'
import { TextField } from '../../controls/Fields'
import './panels.css'

interface PortEntry {
  port: number
  name: string
}

/** A list to look at: nothing is forwarded. */
const usePorts = create<{ ports: PortEntry[] }>()(() => ({ ports: [] }))

export function PortsPanel() {
  const ports = usePorts(({ ports }) => ports)
  return (
    <div className="ports-panel">
      <NewPort />
      {ports.length === 0 && <p className="panel-empty">无转发端口。添加一个端口以进行转发。</p>}
      <ul>
        {ports.map(({ port, name }, index) => (
          <li key={index}>
            <i aria-hidden>○</i>
            <span>{name}</span>
            <code>{port}</code>
            <small>已停止</small>
            <IconButton icon="X" size={14} label="停止转发" onClick={() => remove(port)} />
          </li>
        ))}
      </ul>
    </div>
  )
}

function NewPort() {
  const [port, setPort] = useState('')
  const [name, setName] = useState('')
  const add = (event: FormEvent) => {
    event.preventDefault()
    const number = Number.parseInt(port, 10)
    // The form has noValidate, so the field's min and max don't hold back a submit and the range
    // is checked here. Written as a negation, it also turns away NaN, which parseInt gives for an
    // empty text. What was typed then stays in the fields.
    if (!(number >= 1 && number <= 65535)) return
    // An empty name is replaced: 3000 without one is listed as "Port 3000".
    const entry = { port: number, name: name || `Port ${number}` }
    usePorts.setState(({ ports }) => ({ ports: [...ports, entry] }))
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

/**
 * Goes by number, not by row: if 3000 was added twice, both rows disappear.
 */
const remove = (port: number) =>
  usePorts.setState(({ ports }) => ({ ports: ports.filter((entry) => entry.port !== port) }))
