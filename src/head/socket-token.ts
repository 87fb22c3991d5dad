/** First script of the page: the place where the serving side may put a socket token. */

window.__WST = '__WS_TOKEN__'
