/** How a page's console line begins that tells of a call to something not built yet. The host logs these. */
export const STUB_CALL = 'Stub called: ';
