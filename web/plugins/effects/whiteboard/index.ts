import "./refs";
