// A room app's server for tests: prints its process and port, and ends with whoever started it. A folder with key.pem and
// certificate.pem makes it speak TLS. Below /app/dev/demo/:
//   (nothing)  a page that tries all of the following, and tells its parent what came of it
//   cookie     sets one, and says which ones came
//   upload     answers each piece of the body at once
//   events     an event stream whose next event waits until somebody asks for "seen"
//   gzip       compressed text
//   socket     a WebSocket that sends back what it gets, after a greeting that comes with the handshake
//   silent     never answers; "silence" tells how many still wait
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import http from "node:http";
import https from "node:https";
import { gzipSync } from "node:zlib";

const page = `<!doctype html><title>Demo</title><script type="module">
  const text = async (path, options) => (await fetch(path, options)).text();
  const came = [];
  await text("cookie");
  came.push((await text("cookie")).split("; ").sort(), await text("gzip"), await text("upload", { method: "POST", body: "up" }));
  came.push(await new Promise((done) => {
    let events = "";
    new EventSource("events").onmessage = ({ data }) =>
      (events += data) === "123" ? done(events) : fetch("seen");
  }));
  came.push(await new Promise((done) => {
    const socket = new WebSocket("socket".replace(/^/, location.href.replace("http", "ws")));
    let words = "";
    socket.onopen = () => socket.send("echo");
    socket.onmessage = ({ data }) => (words += data).endsWith("echo") && done(words);
  }));
  fetch("ipc://localhost/call_of_a_stranger?1", { method: "POST", body: "{}" });
  came.push(typeof wyf);
  parent.postMessage(came.join("|"), "*");
</script>`;

let sendNextEvent = () => {};
let waiting = 0;
const folder = process.argv[2];
const read = (name) => readFileSync(`${folder}/${name}.pem`);
const options = folder ? { key: read("key"), cert: read("certificate") } : {};
const server = (folder ? https : http).createServer(options, (request, response) => {
  switch (request.url.replace(/^\/app\/dev\/demo\//, "").replace(/\?.*/, "")) {
    case "":
      return response.setHeader("Content-Type", "text/html").end(page);
    case "cookie":
      response.setHeader("Set-Cookie", ["sid=1; Domain=example.org; Path=/; Secure; SameSite=None; HttpOnly", "b=2"]);
      return response.end(request.headers.cookie ?? "none");
    case "upload":
      response.setHeader("Content-Type", "text/plain");
      request.on("data", (piece) => response.write(`got ${piece}`)).on("end", () => response.end());
      return;
    case "events": {
      response.writeHead(200, { "Content-Type": "text/event-stream" });
      let number = 0;
      sendNextEvent = () => response.write(`data: ${++number}\n\n`);
      return sendNextEvent();
    }
    case "seen":
      sendNextEvent();
      return response.end();
    case "gzip":
      return response.setHeader("Content-Encoding", "gzip").end(gzipSync("unpacked"));
    case "silent":
      ++waiting;
      return request.socket.on("close", () => --waiting);
    case "silence":
      return response.end(String(waiting));
    default:
      response.writeHead(302, { Location: "elsewhere", "Keep-Alive": "x" }).end(request.url);
  }
});

const frame = (text) => Buffer.concat([Buffer.from([0x81, text.length]), Buffer.from(text)]);
server.on("upgrade", (request, socket) => {
  if (!request.url.includes("socket")) return socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  const key = request.headers["sec-websocket-key"] + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  const proof = createHash("sha1").update(key).digest("base64");
  socket.write(
    Buffer.concat([
      Buffer.from(
        "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n" +
          `Sec-WebSocket-Accept: ${proof}\r\n\r\n`,
      ),
      frame("hello "),
    ]),
  );
  socket
    .on("error", () => {})
    .on("data", (bytes) => {
      const [kind, length] = [bytes[0], bytes[1] & 0x7f];
      if (kind !== 0x81) return socket.end();
      const mask = bytes.subarray(2, 6);
      socket.write(frame(String.fromCharCode(...bytes.subarray(6, 6 + length).map((byte, i) => byte ^ mask[i % 4]))));
    });
});
server.listen(0, "127.0.0.1", () => console.log(process.pid, server.address().port));
const { ppid } = process;
setInterval(() => process.ppid === ppid || process.exit(), 1000);
