/** How the menu of the application is read out; who works by keyboard comes to it behind the chat. */
export const APPLICATION_MENU = '打开应用菜单';
