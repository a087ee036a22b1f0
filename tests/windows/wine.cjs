// What Node.js needs in wine 8, which isn't quite Windows.
const { ChildProcess } = require('node:child_process')
const dgram = require('node:dgram')
const net = require('node:net')

// It refuses the settings of keep-alive, and with them every connection that asks for it, as each fetch() does.
net.Socket.prototype.setKeepAlive = function () {
  return this
}

// Linux below it gives even ports to connections: one that is free now may be taken when its server starts.
const { bind } = dgram.Socket.prototype
dgram.Socket.prototype.bind = function (port, ...rest) {
  if (!port || port % 2 === 1) return bind.call(this, port, ...rest)
  const refusal = Object.assign(new Error(`Port ${port} is for connections`), { code: 'EADDRINUSE' })
  process.nextTick(() => this.emit('error', refusal))
  return this
}

// Of some thousand programs one isn't started, for no reason.
const { spawn } = ChildProcess.prototype
ChildProcess.prototype.spawn = function (options) {
  const unused = this._handle
  try {
    return spawn.call(this, { ...options })
  } catch (error) {
    if (error.code !== 'UNKNOWN') throw error
    this._handle = Object.assign(new unused.constructor(), unused)
    return spawn.call(this, options)
  }
}
