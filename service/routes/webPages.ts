import { alreadySent, type Call, type Route } from '../http/Call';
import { text } from '../http/read';

/** The pages that a browser opens to register or to set a password; they end by calling the client back. */
export const webPageRoutes: Route[] = [
  {
    method: 'GET',
    path: '/account/register/page',
    form: 'bare',
    open: true,
    handle: (call) => page(call, '注册账号', 'register-success', { phone: text(call.query.phone) }),
  },
  {
    method: 'GET',
    path: '/account/password/page',
    form: 'bare',
    open: true,
    handle: (call) =>
      page(call, '设置密码', 'password-success', {
        scene: text(call.query.scene),
        phone: text(call.query.phone),
      }),
  },
];

function page({ reply }: Call, title: string, result: string, facts: Record<string, string>) {
  // The values are percent-encoded, so a quotation mark in a phone number becomes `%22` and cannot
  // end the `href`. The `&` between two facts is then escaped for HTML, and the browser turns it
  // back when it follows the link.
  const link = `orvx://account/${result}?${new URLSearchParams(facts)}`.replaceAll('&', '&amp;');
  reply.type('text/html; charset=utf-8').send(`<!doctype html>
<html lang="zh-CN"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title}</title>
<style>body{font:16px/1.6 system-ui,"Noto Sans CJK SC",sans-serif;max-width:22em;margin:18vh auto;padding:0 1em}
a{display:inline-block;padding:.5em 1.4em;border-radius:8px;background:#2f4bea;color:#fff;text-decoration:none}</style>
<h1>${title}</h1><p>这是练习服务，不需要填写任何内容。</p><p><a href="${link}">完成并返回客户端</a></p></html>`);
  // The page has been sent above, so the caller must not send another answer.
  return alreadySent;
}
