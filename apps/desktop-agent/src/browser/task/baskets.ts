// Buttons and requests that only fill a basket, which are let pass without approval (`reading-barrier.ts`): nobody has
// ordered anything by that, and it is easily taken out again.
import type { Request } from 'playwright-core';

/** The whole name of a button that puts something into a basket, perhaps with what: "Add Green tea to cart". */
const ADD =
  /^(?:add(?: .+)? to (?:(?:the|your|my|shopping) )*(?:cart|basket|bag|trolley)|in den warenkorb(?: legen)?|zum warenkorb hinzufügen|ajouter au panier|(?:añadir|agregar) (?:al carrito|a la cesta)|aggiungi al carrello|adicionar ao carrinho|in (?:je )?winkelwagen(?:tje)?|lägg i varukorg(?:en)?|læg i kurv(?:en)?|legg i handlekurv(?:en)?|dodaj do koszyka|přidat do košíku|lisää ostoskoriin|カートに入れる|加入购物车)(?:[:,] .+)?$/i;

/** How the words begin with which something is ordered or paid. Who asks too often does no harm. */
const ORDERING =
  /^(?:order|check|pay(?!load)|paid|purchas|buy|bought|subscri|charge|invoice|bestell|kauf|zahl|command|achat|achet|pedido|compra|pago|ordin|acquist|paga)/;

/**
 * Whether a text speaks of ordering or paying. A button may do more than it is called by: "Add to cart and pay".
 * Addresses join their words: "placeOrder".
 */
const ordersSomething = (text: string): boolean =>
  text
    .replace(/(?<=[a-z])(?=[A-Z])/g, ' ')
    .toLowerCase()
    .split(/[^\p{L}]+/u)
    .some((word) => ORDERING.test(word));

export const saysBasket = (name: string): boolean =>
  ADD.test(name.replace(/\s+/g, ' ').trim()) && !ordersSomething(name);

/** Whether a request of such a button can do no more than that, by all that it says. */
export const onlyFillsBasket = (request: Request): boolean =>
  request.method() !== 'DELETE' && !ordersSomething(`${request.url()} ${request.postData() ?? ''}`);
