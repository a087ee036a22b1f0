/* Before anything is drawn: the page follows the device. */
const light = matchMedia('(prefers-color-scheme: light)')
light.onchange = () => (document.documentElement.dataset.theme = light.matches ? 'light' : 'dark')
light.onchange()
