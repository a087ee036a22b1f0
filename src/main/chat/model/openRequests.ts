/**
 * Counts the requests that local model servers are working on. Media runs stop these servers, and wait for the count to
 * reach nothing first: a request counts until its answer has been read, has failed or was cancelled.
 */

export function createOpenRequests() {
  let open = 0

  /** Sends a request and counts it, until its answer has been read. */
  async function during(send: () => Promise<Response>): Promise<Response> {
    open += 1
    let ended = false
    const end = () => {
      if (!ended) open -= 1
      ended = true
    }
    try {
      const response = await send()
      if (response.body) return new Response(readThrough(response.body, end), response)
      end()
      return response
    } catch (error) {
      end()
      throw error
    }
  }

  return { during, count: () => open }
}

/** The same body; `onEnd` is called when nobody reads it any more. */
function readThrough(body: ReadableStream<Uint8Array>, onEnd: () => void): ReadableStream<Uint8Array> {
  const reader = body.getReader()
  return new ReadableStream({
    async pull(controller) {
      try {
        const { done, value } = await reader.read()
        if (!done) return controller.enqueue(value)
        onEnd()
        controller.close()
      } catch (error) {
        onEnd()
        controller.error(error)
      }
    },
    cancel(reason) {
      onEnd()
      return reader.cancel(reason)
    },
  })
}
