import { readdirSync, readFileSync } from 'node:fs';
import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { Refusal } from './reply.ts';

const folder = new URL('announcements/', import.meta.url);

/** The agreements and rules, as web pages that the app shows in a frame. */
export function announcements(): Hono {
  const pages = new Hono();
  // The app also fetches them, possibly from another host.
  pages.use(cors());
  for (const name of readdirSync(folder)) {
    const text = readFileSync(new URL(name, folder), 'utf8');
    const title = /<h1>(.*)<\/h1>/.exec(text)?.[1] ?? '';
    pages.get(`/${name}`, (context) => {
      context.header('Content-Security-Policy', "default-src 'none'; style-src 'unsafe-inline'");
      return context.html(pageOf(title, text));
    });
  }
  pages.all('*', () => {
    throw new Refusal(404, '页面不存在', 404);
  });
  return pages;
}

const pageOf = (title: string, text: string) => `<!doctype html>
<html lang="zh-CN">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover" />
    <title>${title} · Zenvo</title>
    <style>${style}</style>
  </head>
  <body>
    <main>${text}</main>
    <footer>更新日期：2026 年 1 月 1 日</footer>
  </body>
</html>`;

const style = `
  * { box-sizing: border-box; }
  body {
    margin: 0 auto;
    max-width: 704px;
    padding: 24px max(16px, env(safe-area-inset-right)) calc(32px + env(safe-area-inset-bottom));
    color: #111111;
    background: #ffffff;
    font: 400 16px/1.75 'PingFang SC', 'Noto Sans CJK SC', 'Noto Sans SC', 'Microsoft YaHei', system-ui, sans-serif;
    -webkit-text-size-adjust: 100%;
    overflow-wrap: anywhere;
  }
  h1 { margin: 0 0 12px; font-size: 24px; line-height: 1.4; font-weight: 600; }
  .lead { margin: 0 0 8px; padding: 14px 16px; border-radius: 12px; background: #72b3ff1f; }
  h2 { margin: 28px 0 8px; font-size: 17px; line-height: 1.5; font-weight: 600; }
  /* In WebKit, this makes every line shorter. */
  @supports not (-webkit-nbsp-mode: space) { p, li { text-wrap: pretty; } }
  p { margin: 8px 0; }
  ul, ol { margin: 8px 0; padding-left: 22px; }
  li { margin: 6px 0; }
  li::marker { color: #72b3ff; }
  b { font-weight: 600; }
  table { width: 100%; margin: 12px 0; border-collapse: collapse; font-size: 15px; line-height: 1.6; }
  th, td { padding: 10px 12px 10px 0; border-bottom: 1px solid #1111110f; text-align: left; vertical-align: top; }
  th { color: #11111199; font-weight: 500; }
  footer { margin-top: 32px; color: #11111199; font-size: 13px; }
`;
