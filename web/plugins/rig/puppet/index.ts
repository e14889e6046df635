import "./attributes";
